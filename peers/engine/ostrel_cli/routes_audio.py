"""Speech output. The voice is that of `espeak-ng`."""
import asyncio
import base64
import tempfile
from pathlib import Path

from fastapi import APIRouter, Request
from fastapi.responses import PlainTextResponse

from .config import profile

router = APIRouter()
LOUDNESS = "12"  # of 100; beside a louder reply, a browser takes the same voice in its microphone for an echo


@router.post("/api/audio/speak")
async def speak(request: Request):
    profile(request.query_params.get("profile"))  # fails for one that doesn't exist
    text = str((await request.json()).get("text") or "").strip()
    if not text:
        return PlainTextResponse("Text is required", 400)
    voice = "cmn-latn-pinyin" if any("\u4e00" <= sign <= "\u9fff" for sign in text) else "en"
    with tempfile.TemporaryDirectory() as folder:
        file = Path(folder) / "speech.wav"
        try:
            speaker = await asyncio.create_subprocess_exec("espeak-ng", "-v", voice, "-a", LOUDNESS, "-w", file, "--stdin",
                                                           stdin=asyncio.subprocess.PIPE)
            await speaker.communicate(text.encode())
            audio = base64.b64encode(file.read_bytes()).decode()
        except FileNotFoundError:
            return PlainTextResponse("No voice is installed: espeak-ng is needed.", 503)
    return {"data_url": f"data:audio/wav;base64,{audio}", "mime_type": "audio/wav", "provider": "espeak-ng"}
