import { WITH_ENGINE } from '../engine-command.ts';

/** The head of a program that also has `checkout`, the folder of the engine's own files, or None. */
export const WITH_CHECKOUT = `${WITH_ENGINE}
from pathlib import Path
around = list(Path(engine).resolve().parents)[:3] if engine else []
usual = [Path(p).expanduser() for p in ("~/.ostrel/ostrel-agent", "~/ostrel-agent", "/opt/ostrel/ostrel-agent")]
checkout = next((c for c in around + usual if os.path.isdir(c / "ostrel_cli")), None)
`;

/** `skills_in` gives the folders of skills, which lie in `root` itself or in a folder for their category. */
export const SKILLS_IN = `
def folders_in(folder):
    names = sorted(os.listdir(folder)) if os.path.isdir(folder) and os.access(folder, os.R_OK) else []
    return [folder / name for name in names if not name.startswith(".") and os.path.isdir(folder / name)]

def skills_in(root):
    is_skill = lambda folder: os.path.isfile(folder / "SKILL.md")
    return [s for top in folders_in(root) for s in ([top] if is_skill(top) else folders_in(top)) if is_skill(s)]
`;
