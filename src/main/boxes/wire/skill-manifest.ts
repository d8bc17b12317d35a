import { isRecord } from '../../../shared/record.ts';
import { check, isCount, isDate, isFilled, isSha256, isSkillId, isVersion } from './fields.ts';
import { type OddEntry, readEach } from './odd-entries.ts';
import { MAX_ARCHIVE_BYTES } from './protocol.ts';

export interface BoxSkill {
  id: string;
  version: string;
  minClientVersion: string;
  name: string;
  category: string;
  sha256: string;
  size: number;
  url: string;
}

export interface BoxSkillManifest {
  boxSerialNumber: string;
  generatedAt: string;
  skills: unknown[];
}

/** Throws "manifest-invalid" unless it is the manifest of the box with this serial. Its skills are read one by one. */
export function validateSkillManifest(raw: unknown, serial: string): asserts raw is BoxSkillManifest {
  const isOurs = isRecord(raw) && raw.boxSerialNumber === serial && isDate(raw.generatedAt);
  check(isOurs && Array.isArray(raw.skills), 'manifest-invalid');
}

export function readSkills({ skills }: BoxSkillManifest): { usable: BoxSkill[]; odd: OddEntry[] } {
  return readEach(skills, 'id', (entry) => {
    check(isSkill(entry), 'manifest-invalid');
    return entry;
  });
}

function isSkill(entry: unknown): entry is BoxSkill {
  if (!isRecord(entry)) return false;
  const { id, version, minClientVersion, name, category, sha256, size, url } = entry;
  return (
    isSkillId(id) &&
    isVersion(version) &&
    isVersion(minClientVersion) &&
    isFilled(name) &&
    typeof category === 'string' &&
    isSha256(sha256) &&
    isCount(size) &&
    size <= MAX_ARCHIVE_BYTES &&
    url === `/api/v1/skills/${id}/${version}.zip`
  );
}
