import { createHash, randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { z } from 'zod'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { outsidePlan, type OutsidePlan } from '../outside-install/outside-plan.ts'
import { isRegistrySpec, packageNameOf, unscoped } from '../registry-packages.ts'
import type { Layout } from '../../../shell/contracts.ts'

// Runs a package's program on systems whose sandbox doesn't let pnpm create links. The packages are installed once, outside the sandbox.

type DlxPlan = {
  packages: string[]
  command: string
  args: string[]
  /** A folder with only these packages. */
  dir: string
}

/** Parses a command line; undefined if pnpm itself has to handle it. */
export function dlxPlan(args: readonly string[], caches: string): DlxPlan | undefined {
  const named: string[] = []
  let index = 0
  for (; args[index]?.startsWith('-'); index++) {
    const arg = args[index]
    const wanted = arg === '--package' || arg === '-p' ? args[++index] : /^--package=(.+)$/s.exec(arg)?.[1]
    if (wanted === undefined) return undefined
    named.push(wanted)
  }
  const command = args[index]
  if (!command) return undefined
  const packages = named.length > 0 ? named : [command]
  if (!packages.every(isRegistrySpec)) return undefined
  const key = createHash('sha256').update(packages.toSorted().join('\n')).digest('hex').slice(0, 16)
  return {
    packages,
    command: named.length > 0 ? command : unscoped(packageNameOf(command)),
    args: args.slice(index + 1),
    dir: path.join(caches, 'dlx', key),
  }
}

/** `install` is absent if the folder has to be filled inside the sandbox. */
type DlxInstall = { ready: true } | { ready: false; install?: OutsidePlan }

/** Prepares a plan's folder for its packages. The chat's programs can write nearby, so links on the way there are refused. */
export function dlxInstall({ dir, packages }: DlxPlan, layout: Layout, sandboxMakesLinks?: boolean): DlxInstall {
  const caches = path.dirname(path.dirname(dir))
  const realCaches = canonicalizeThroughMissing(caches)
  if (realCaches === null || canonicalizeThroughMissing(dir) !== path.join(realCaches, path.relative(caches, dir))) return { ready: false }
  using folder = holdWithin(path.dirname(caches), dir, { make: true })
  if (isFresh(dir)) return { ready: true }
  const write = (name: string, text: string) => replaceOwnFileSync(folder.at(name), text, { temporary: folder.at(`.${randomUUID()}`) })
  write('package.json', '{}\n')
  const allowed = packages.map((spec) => `  ${JSON.stringify(packageNameOf(spec))}: true\n`)
  write('pnpm-workspace.yaml', `allowBuilds:\n${allowed.join('')}`)
  const install = outsidePlan({ args: ['add', ...packages], cwd: dir, layout, sandboxMakesLinks })
  return { ready: false, ...(install && { install }) }
}

/** After a day, look for newer versions. */
const MAX_AGE_MS = 24 * 60 * 60 * 1000

/** pnpm writes its record last, so its presence means that the install is complete. */
function isFresh(dir: string): boolean {
  const record = lstatSync(path.join(dir, 'node_modules', '.modules.yaml'), { throwIfNoEntry: false })
  return record !== undefined && Date.now() - record.mtimeMs < MAX_AGE_MS
}

const BinSchema = z.object({ bin: z.union([z.string(), z.record(z.string(), z.string())]) })

/** The file of the program that a plan's command names; undefined if its packages have none. */
export function dlxProgram({ command, dir, packages }: DlxPlan): string | undefined {
  for (const name of packages.map(packageNameOf)) {
    const folder = path.join(dir, 'node_modules', name)
    const bin = binOf(path.join(folder, 'package.json'))
    const file = typeof bin === 'string' ? (command === unscoped(name) ? bin : undefined) : bin && entryFor(bin, command)
    if (file !== undefined) return path.resolve(folder, file)
  }
  return undefined
}

function entryFor(bin: Record<string, string>, command: string): string | undefined {
  if (Object.hasOwn(bin, command)) return bin[command]
  const entries = Object.values(bin)
  return entries.length === 1 ? entries[0] : undefined
}

/** The name of a package's program, read from its manifest; undefined if it has none or several. */
export function programName(name: string, manifest: string): string | undefined {
  const bin = binIn(manifest)
  if (bin === undefined) return undefined
  if (typeof bin === 'string' || Object.hasOwn(bin, unscoped(name))) return unscoped(name)
  return new Set(Object.values(bin)).size === 1 ? Object.keys(bin)[0] : undefined
}

function binIn(manifest: string) {
  // The manifest is incomplete, or it is another kind of file.
  return BinSchema.safeParse(jsonOf(manifest)).data?.bin
}

function binOf(manifest: string) {
  try {
    return binIn(readWholeNow(manifest).toString())
  } catch {
    // The package is missing, or the program belongs to another package of the plan.
    return undefined
  }
}
