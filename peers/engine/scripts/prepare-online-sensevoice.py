"""Puts the speech components in place: the packages into this Python, the model and the recogniser into the home.

A real engine downloads them. `OSTREL_STANDIN` may hold `speech-delay=SECONDS` and `speech-fails`.
"""
import argparse
import json
import os
import sys
import sysconfig
import time
from pathlib import Path

HERE = Path(__file__).parent
RECOGNISER = "quorvel-sensevoice-stt.py"


def put(path: Path, content: bytes) -> None:
    """By rename: a recognition may be reading it."""
    path.parent.mkdir(parents=True, exist_ok=True)
    fresh = path.with_name(f"{path.name}.{os.getpid()}")
    fresh.write_bytes(content)
    fresh.replace(path)


def prepare(home: Path, platform: str) -> None:
    switches = dict(word.partition("=")[::2] for word in os.environ.get("OSTREL_STANDIN", "").split(","))
    time.sleep(float(switches.get("speech-delay") or 0))
    if "speech-fails" in switches:
        sys.exit("sensevoice preparation failed: download 503")
    rows = [row for row in json.loads((HERE / "sensevoice-components.json").read_bytes()) if row["platform"] == platform]
    if not rows:
        sys.exit("sensevoice preparation failed: platform")

    packages = Path(sysconfig.get_path("purelib"))
    put(packages / "sherpa_onnx.py", (HERE / "speech/sherpa_onnx.py").read_bytes())
    for name in ("sherpa_onnx", "sherpa_onnx_core"):
        put(packages / f"{name}-2.0.1.dist-info/METADATA", f"Metadata-Version: 2.1\nName: {name}\nVersion: 2.0.1\n".encode())
    put(home / "models/sensevoice/model.int8.onnx", (HERE / "speech/sentences.json").read_bytes())
    put(home / "models/sensevoice/tokens.txt", b"<unk> 0\n")
    put(home / RECOGNISER, (HERE / RECOGNISER).read_bytes())
    put(home / ".voice-components/installed.json", json.dumps({"sha256": rows[0]["sha256"]}).encode())  # last


if __name__ == "__main__":
    parser = argparse.ArgumentParser()
    parser.add_argument("--home", type=Path, required=True)
    parser.add_argument("--platform", required=True)
    prepare(**vars(parser.parse_args()))
