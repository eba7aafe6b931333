#!/usr/bin/env bash
# Signs a game archive with a key of yours, and prints the public one: servers that are given that as
# VOREXNET_CART_PUBLIC_KEY run no other archive.
#     openssl genpkey -algorithm ed25519 -out key.pem
#     scripts/sign-cart.sh bounce.vorexcart key.pem
set -euo pipefail
cart=$1 key=$2
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
part() { dd status=none if="$cart" iflag=skip_bytes,count_bytes bs=1M skip="$1" count="$2"; }
public_key() { openssl pkey -in "$key" -pubout -outform DER | tail -c 32; }

# The header has 96 bytes and ends with the key's fingerprint. What is signed is that and the sealed list of all files.
read -r list length < <(od -An -tu8 --endian=little -j 16 -N 16 "$cart")
{ part 0 64; public_key | openssl dgst -sha256 -binary; } >"$work/header"
{ cat "$work/header"; part "$list" "$length"; } >"$work/signed"
openssl pkeyutl -sign -rawin -inkey "$key" -in "$work/signed" -out "$work/signature"
{ cat "$work/header"; part 96 $((list + length - 96)); cat "$work/signature"; } >"$work/cart"
cat "$work/cart" >"$cart"
public_key | od -An -v -tx1 | tr -d ' \n' && echo
