// What operators rely on: a large archive's download, and saves on Postgres. For a flood of sign-ins, see bench-load.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <vector>

#include "tests/support/postgres.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"

using namespace vorex;

namespace {

double most_memory_mb() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

/// Gives the number of bytes that came.
std::int64_t fetch(std::uint16_t port, std::string_view request) {
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    std::int64_t total = 0;
    std::vector<char> buffer(1 << 18);
    if (connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        send(client, request.data(), request.size(), 0) > 0)
        for (ssize_t got; (got = recv(client, buffer.data(), buffer.size(), 0)) > 0;) total += got;
    close(client);
    return total;
}

void download_256_mb(benchmark::State& run) {
    const ScratchFolder folder;
    {
        std::ofstream file(folder / "game.vorexcart");
        const std::string piece(1 << 16, 'x');
        for (int i = 0; i < 4096; ++i) file << piece;
    }
    ServerState state;
    state.cart.set(std::make_shared<const ServedCart>(*read_served_cart(folder / "game.vorexcart", {})));
    const Router router(state, server_routes());
    const auto listener = *Listener::open(router, "127.0.0.1:0");

    const double memory = most_memory_mb();
    std::int64_t bytes = 0;
    for (auto _ : run) bytes += fetch(listener->port(), "GET /carts/game.vorexcart HTTP/1.0\r\n\r\n");
    run.SetBytesProcessed(bytes);
    run.counters["MB_more_memory"] = most_memory_mb() - memory;
}
BENCHMARK(download_256_mb)->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(4);

ServerStore& postgres() {
    static const TestPostgres database;
    static const auto store = *open_store({StoreConfig::Backend::postgres, database.address()});
    return *store;
}

const FileOwner player{"local:1"};
const std::string save(1024, 'x');

void postgres_save_1_kb(benchmark::State& run, std::optional<std::uint64_t> quota) {
    ServerStore& store = postgres();
    for (auto _ : run)
        if (!store.save_file(player, "save", save, quota)) return run.SkipWithError("not saved");
}
BENCHMARK_CAPTURE(postgres_save_1_kb, freely, std::nullopt)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(postgres_save_1_kb, under_a_quota, 1 << 20)->UseRealTime()->Unit(benchmark::kMicrosecond);

void postgres_load_1_kb(benchmark::State& run) {
    ServerStore& store = postgres();
    if (!store.save_file(player, "save", save)) return run.SkipWithError("not saved");
    for (auto _ : run) benchmark::DoNotOptimize(store.load_file(player, "save"));
}
BENCHMARK(postgres_load_1_kb)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
