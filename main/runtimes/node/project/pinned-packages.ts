import path from 'node:path'
import { textNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { parse } from 'yaml'
import { z } from 'zod'

/** An entry of a lockfile's packages, such as `  '@a/b@1.0.0':`. */
const PINNED = /^ {2}'?\/?((?:@[\w.~-]+\/)?[\w.~-]+@\d+\.\d+\.\d+(?:-[\w.-]+)?)(?:\(.*\))?'?:/gm

/** Systems pass on no longer variable. */
const MOST_CHARACTERS = process.platform === 'win32' ? 32_000 : 120_000

const SettingsSchema = z.object({ minimumReleaseAgeExclude: z.union([z.string().transform((one) => [one]), z.array(z.string())]) })

/**
 * The setting that lets pnpm install what a project's lockfile names already, however new it is. Somebody has chosen these versions, and
 * pnpm would refuse the whole install because of one of them.
 */
export function pinnedPackagesSetting(project: string): Record<string, string> {
  const packages = /^packages:\n([^]*?)(?=^\S|(?![^]))/m.exec(
    (textNow(path.join(project, 'pnpm-lock.yaml')) ?? '').replaceAll('\r\n', '\n'),
  )?.[1]
  const pinned = [...(packages ?? '').matchAll(PINNED)].map(([, name]) => name)
  if (pinned.length === 0) return {}
  let length = 2
  const named = [...new Set([...personsOwn(project), ...pinned])].filter((name) => (length += name.length + 3) < MOST_CHARACTERS)
  return { pnpm_config_minimum_release_age_exclude: JSON.stringify(named) }
}

/** The project's own exceptions, which a variable replaces. */
function personsOwn(project: string): string[] {
  try {
    const settings: unknown = parse(textNow(path.join(project, 'pnpm-workspace.yaml')) ?? '', { maxAliasCount: 0 })
    return SettingsSchema.safeParse(settings).data?.minimumReleaseAgeExclude ?? []
  } catch {
    // pnpm will report what is wrong with the file.
    return []
  }
}
