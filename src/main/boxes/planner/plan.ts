/*
 * Works out one profile's new config text and owner records from a hello and the present state.
 * The hello, the manifest and the right to take over are checked before the config is opened; then
 * models, services and the skill folder are edited in one session. A throw in any of these steps
 * gives up the session's edits and answers with the config text that came in.
 */
import { checkedManifest, type ManagedBinding } from '../../box-manifest/index.ts';
import { openYaml, type YamlSession } from '../../shared-files/index.ts';
import { knowsBoxes } from '../distribution.ts';
import { check } from '../wire/fields.ts';
import { parseHello } from '../wire/hello.ts';
import { isAbsoluteAnywhere, mappingAt, notingContainers, skillDirectories, unlistSkillDirectory } from './entries.ts';
import { planModels } from './models.ts';
import { planServices } from './services.ts';
import type { ManagedPlan, PlannerInput } from './types.ts';

/** How what a box publishes changes one profile's `config.yaml`. Touches no file, and never throws. */
export function planManagedConfig(input: PlannerInput): ManagedPlan {
  const untouched = { configYaml: input.configYaml, manifest: input.manifest, issues: [], pending: [] };
  if (!knowsBoxes(input)) return { status: 'disabled', ...untouched };
  try {
    return plan(input);
  } catch {
    // Whatever couldn't be read or edited: half a plan is worse than none.
    return { status: 'blocked', ...untouched };
  }
}

function plan(input: PlannerInput): ManagedPlan {
  const hello = parseHello(input.hello);
  const serial = hello.serialNumber;
  const binding = checkedManifest(input.manifest);
  check(mayTakeOver(binding, serial, input.switchEvidence), 'box-switch-unproved');
  const config = openYaml(input.configYaml);
  // The empty path means the whole document, so a list at the top level throws here.
  mappingAt(config, '');

  // All edits run inside this call, because containers are noted by comparing the config before
  // and after it.
  const left = notingContainers(config, binding, () => {
    const conflicts = planModels(config, binding, hello, input.waitingModels);
    const { issues, pending } = planServices(config, binding, serial, input);
    if (input.skillDirectory !== undefined) listSkillDirectory(config, binding, input.skillDirectory);
    return { issues: [...conflicts, ...issues], pending };
  });
  // The new serial is set only now: the withdrawal above still had to see which box was active
  // before.
  return { status: 'planned', configYaml: config.text(), manifest: { ...binding, activeBoxSerial: serial }, ...left };
}

function mayTakeOver(binding: ManagedBinding, serial: string, evidence: PlannerInput['switchEvidence']): boolean {
  const owners = [...binding.models, ...binding.mcpServers].map(({ boxSerialNumber }) => boxSerialNumber);
  // A fresh binding passes, having no other serial. A single record of another box is enough to
  // require evidence.
  const isSameBox = [binding.activeBoxSerial || serial, ...owners].every((owner) => owner === serial);
  return isSameBox || (evidence?.boxSerialNumber === serial && evidence.skillManifestValidated);
}

/** A folder that the user has listed is used but not recorded, so that it outlives a disconnect. */
function listSkillDirectory(config: YamlSession, binding: ManagedBinding, directory: string): void {
  check(isAbsoluteAnywhere(directory), 'skill-directory-invalid');
  if (binding.skillDirectory && binding.skillDirectory !== directory) {
    unlistSkillDirectory(config, binding.skillDirectory);
    delete binding.skillDirectory;
  }
  const listed = skillDirectories(config);
  // Also ends here when the box's own folder is still listed; its record then stays.
  if (listed.includes(directory)) return;
  // The length is the next free index, and is right only because the former folder was unlisted
  // first.
  config.set(['skills', 'external_dirs', listed.length], directory);
  binding.skillDirectory = directory;
}
