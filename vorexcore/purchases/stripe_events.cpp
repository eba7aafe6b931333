/*
 * Checks that a webhook message was signed with the shared secret, and picks out of its JSON the
 * fields that the server acts on. The signature covers the raw bytes, so it has to be verified on
 * the body as received, before that is read as an event. One table of note members serves both
 * directions: it names the metadata fields sent with a new checkout and finds them again in the
 * checkout's events.
 */
#include "vorexcore/purchases/stripe_events.h"

#include <fmt/core.h>

#include <algorithm>
#include <vector>

#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/numbers.h"
#include "vorexerror/trim.h"
#include "vorexrecord/json_members.h"
#include "vorexrecord/utf8.h"

namespace vorex {
namespace {

using record::Json;
using record::json_member;
using record::json_member_as;

constexpr std::int64_t tolerance = 300;  // seconds

/// Of a header such as "t=1,v1=ab,v1=cd". The key ends with its sign.
std::vector<std::string_view> values_of(std::string_view key, std::string_view header) {
    std::vector<std::string_view> values;
    while (!header.empty()) {
        const auto part = header.substr(0, header.find(','));
        // The last part has no comma after it, so the step is capped. In "t=1,v1=ab" the first
        // part takes 4 characters, its comma included, and the second takes the 5 that are left,
        // not 6.
        header.remove_prefix(std::min(part.size() + 1, header.size()));
        if (const std::string_view entry = trim(part); entry.starts_with(key))
            values.push_back(entry.substr(key.size()));
    }
    return values;
}

/// Where a checkout's note stands in its session. Stripe takes no longer values.
constexpr std::pair<std::string_view, std::string CheckoutNote::*> note_members[] = {
    {"shop", &CheckoutNote::shop}, {"user", &CheckoutNote::user_id}, {"product", &CheckoutNote::product_id}};
constexpr std::size_t longest_value = 500;

/// What the object of such an event calls itself.
std::string_view object_kind(std::string_view type) {
    if (type.starts_with("checkout.session.")) return "checkout.session";
    return type.starts_with("charge.dispute.") ? "dispute" : "charge";
}

/// One object names another by its id, or holds it whole.
std::optional<std::string> reference(const Json* object, std::string_view name) {
    // Both forms are needed: a payment_intent can be a plain string or an object with an "id" in
    // it. An empty id counts as none, so callers need only ask whether there is a value.
    auto id = json_member_as<std::string>(object, name);
    if (!id) id = json_member_as<std::string>(json_member(object, name), "id");
    return id == "" ? std::nullopt : id;
}

}  // namespace

std::vector<std::pair<std::string, std::string>> form_fields(const CheckoutNote& note) {
    std::vector<std::pair<std::string, std::string>> fields;
    for (const auto& [name, member] : note_members) {
        // The cut is made in bytes and may split a character, so a broken end is dropped too. With
        // 499 ASCII letters and a two-byte "é", the first cut keeps 500 bytes and the second 499.
        const std::string_view value = std::string_view(note.*member).substr(0, longest_value);
        fields.emplace_back(fmt::format("metadata[{}]", name), value.substr(0, record::utf8_length(value)));
    }
    return fields;
}

Result<> verify_stripe_signature(std::string_view header, std::string_view body, std::string_view secret,
                                 std::int64_t now) {
    const auto times = values_of("t=", header);
    const std::string_view written = times.empty() ? "" : times.back();
    const auto time = parse_number<std::int64_t>(written);
    if (!time) return Failure{"the header names no time"};

    // The time is signed just as it was written, so the header's own text goes in and not the
    // parsed number, which would lose a leading zero.
    const std::string expected = hmac_sha256(secret, std::string(written) + '.' + std::string(body));
    const auto matches = [&](std::string_view signature) {
        return same_secret(from_hex(signature).value_or(""), expected);
    };
    // One match is enough, as Stripe signs with both the old and the new secret while a secret is
    // being replaced.
    if (std::ranges::none_of(values_of("v1=", header), matches)) return Failure{"no signature matches"};
    // The window is open to both sides, for clocks that differ: with now at 1000, times from 700
    // to 1300 pass.
    if (*time < now - tolerance || *time > now + tolerance)
        return Failure{"its time is more than 300 seconds from this machine's"};
    return {};
}

Result<StripeEvent> read_stripe_event(std::string_view body) {
    Json whole;
    if (const auto fault = record::read_json(body, whole)) return Failure{"the event is no JSON: " + *fault};
    StripeEvent event;
    event.id = json_member_as<std::string>(&whole, "id").value_or("");
    event.type = json_member_as<std::string>(&whole, "type").value_or("");
    if (event.id.empty() || event.type.empty()) return Failure{"the event has no id or no type"};

    const Json* object = json_member(json_member(&whole, "data"), "object");
    // An object of another kind leaves all its fields empty and is no failure. So
    // charge.refund.updated, whose object is a refund and not a charge, keeps just its id and
    // type.
    if (const auto kind = json_member_as<std::string>(object, "object"); kind && *kind != object_kind(event.type))
        return event;
    event.object_id = reference(object, "id");
    event.payment_intent = reference(object, "payment_intent");
    event.payment_status = json_member_as<std::string>(object, "payment_status");
    event.transaction_id = json_member_as<std::string>(object, "client_reference_id").value_or("");
    for (const auto& [name, member] : note_members)
        event.note.*member = json_member_as<std::string>(json_member(object, "metadata"), name).value_or("");
    event.amount = json_member_as<std::int64_t>(object, "amount").value_or(0);
    event.amount_refunded = json_member_as<std::int64_t>(object, "amount_refunded").value_or(0);
    event.charge = reference(object, "charge");
    event.status = json_member_as<std::string>(object, "status");
    return event;
}

}  // namespace vorex
