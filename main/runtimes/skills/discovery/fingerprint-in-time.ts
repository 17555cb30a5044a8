import { getSkillPackageFingerprint } from '../package/package-fingerprint.ts'
import { SKILL_READ_MS } from './find-skills-in-dir.ts'
import { lookWithin } from './patient-look.ts'

/** The fingerprint of a skill's package; undefined if it can't be read, or not quickly enough. */
export async function fingerprintInTime(skillDir: string): Promise<string | undefined> {
  const look = await lookWithin(`print ${skillDir}`, SKILL_READ_MS, () => getSkillPackageFingerprint(skillDir))
  return look.kind === 'found' ? look.found : undefined
}
