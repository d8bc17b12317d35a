const SAY = '--data-format=LEF32@22050 -o {output_path} -f {input_path}';

const SYSTEM_SPEECH = [
  'Add-Type -AssemblyName System.Speech',
  '$speech = New-Object System.Speech.Synthesis.SpeechSynthesizer',
  "$voice = $speech.GetInstalledVoices() | Where-Object { $_.VoiceInfo.Culture.Name -like 'zh*' } | Select-Object -First 1",
  'if ($voice) { $speech.SelectVoice($voice.VoiceInfo.Name) }',
  "$speech.SetOutputToWaveFile('{output_path}')",
  "$speech.Speak([System.IO.File]::ReadAllText('{input_path}', [System.Text.Encoding]::UTF8))",
  '$speech.Dispose()',
].join('; ');

/** Speaks with the system's own voices, a Chinese one if there is one. The engine fills in the two paths. */
export const QUORVEL_TTS_COMMANDS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: `say -v Tingting ${SAY} || say ${SAY}`,
  win32: `powershell -NoProfile -ExecutionPolicy Bypass -Command "${SYSTEM_SPEECH}"`,
};
