#!/usr/bin/env python3
"""Writes sample.vorexcart without using the server's code, so that reader and writer can't agree on the same mistake.

Needs the Python package `cryptography` and the program `zstd`.
"""
import base64, hashlib, json, pathlib, struct, subprocess
from cryptography.hazmat.primitives import hashes
from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.kdf.hkdf import HKDF

secret, seed, salt = bytes(range(32)), b"s" * 32, b"salt" * 8
cipher = AESGCM(HKDF(hashes.SHA256(), 32, salt, b"vorexcart-aes-key").derive(secret))


def zstd(data):
    return subprocess.run(["zstd", "-c"], input=data, stdout=subprocess.PIPE, check=True).stdout


def base64_text(data):
    return base64.b64encode(data).decode()


files, data = [], b""


def add(path, chunks, compression=None, size=None):
    global data
    whole = b"".join(chunks)[:size]
    nonce = hashlib.sha256(path.encode()).digest()[:12]
    records = b""
    for number, chunk in enumerate(chunks):
        sealed = cipher.encrypt(nonce[:8] + struct.pack("<I", number), zstd(chunk) if compression else chunk, None)
        records += struct.pack("<I", len(sealed)) + sealed
    entry = {"virtualPath": path, "originalSize": len(whole), "compressedSize": len(records),
             "dataOffset": 96 + len(data), "chunkCount": len(chunks), "nonce": base64_text(nonce),
             "checksum": base64_text(hashlib.sha256(whole).digest()), "surprise": [1, {}]}
    files.append(entry | ({"compressionType": compression} if compression else {}))
    data += records


add("/maps/first level.txt", [b"stored ", b"in two chunks"])
add("song.mid", [b"la " * 1000, b"la"], "Zstd")
add("a..b", [b"two dots in a name"])
add("..foo", [b"and at its beginning"])
for path in ["../out", "x/../../out", "x/..", "x/..\0/out"]:
    add(path, [b"leaves the folder"])
add("cut", [b"only this, not this"], 1, 9)

manifest = json.dumps({"gameName": "Größe", "files": files, "gameId": "sample", "created": "now"}).encode()
metadata = b"metadata-non" + cipher.encrypt(b"metadata-non", manifest, None)
key = Ed25519PrivateKey.from_private_bytes(seed)
header = struct.pack("<8sHHIQQ", b"VORXCART", 2, 3, len(files), 96 + len(data), len(metadata)) + salt
header += hashlib.sha256(key.public_key().public_bytes_raw()).digest()
pathlib.Path(__file__).with_name("sample.vorexcart").write_bytes(
    header + data + metadata + key.sign(header + metadata))
