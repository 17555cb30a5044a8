import { lstatSync, realpathSync } from 'node:fs'
import path from 'node:path'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { keptElsewhere, mkdirSync, ownNamesIn, symlinkSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { uvProgram } from '../environment/python-tools-env.ts'
import { PNPM_SCRIPT } from '../environment/pnpm-script.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { filesNamedByGit } from '../commands/git/named-files.ts'
import { RG_DISK_PATH } from '../commands/rg/rg-disk-path.ts'
import type { ToolFolders } from '../environment/tool-folders.ts'
import type { Layout } from '../contracts.ts'
import type { ChatTemp, NativeReach } from '../../base/turns/call-context.ts'
import { makeUsedFolder, placesInTemp } from '../paths/chat-temp.ts'
import { mountsOf } from '../paths/layout.ts'
import { standingInstructionsPath } from '../file-system/standing-instructions.ts'

/**
 * What programs of a shell can reach: what its rules say, and the parts of the app that they need to run. Never add a folder that an agent
 * could replace with a link, because its target would be open to the next program.
 */
export function nativeReachFor(rules: RuleSet, layout: Layout): NativeReach {
  const runtime = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const uv = uvProgram()
  const readOnly = [
    ...ownBundle(),
    ...toolBinFolders(runtime.bin),
    ...(PNPM_SCRIPT ? [path.dirname(path.dirname(PNPM_SCRIPT))] : []),
    ...(uv ? [uv] : []),
    runtime.uv,
    runtime.python,
    runtime.environments,
    runtime.preload,
    runtime.pythonBase,
    runtime.office,
    runtime.installCaches,
  ]
  const { chat, tools } = layout
  if (tools) makeTools(tools, rules)
  if (process.platform === 'linux') makeKeptElsewhere(rules)
  const readWrite = [chat.hostRoot, ...Object.values(tools ?? {})]
  const temp = ownTemp(layout, [...readOnly, ...readWrite])
  // Windows' launcher could only protect a file by closing its folder to new ones.
  const forToolsOnly = process.platform === 'win32' ? [] : [standingInstructionsPath(), ...filesNamedByGit(rules)]
  return { readOnly, readWrite, forToolsOnly, rules, ...(layout.gitCopies && { gitCopies: layout.gitCopies }), ...(temp && { temp }) }
}

/** Made before a program starts, because only what is there can be closed to it. */
function makeKeptElsewhere({ rules }: RuleSet) {
  for (const { path: place } of rules) {
    if (keptElsewhere(place) !== place) continue
    try {
      mkdirSync(place, { recursive: true, mode: 0o700 })
    } catch {
      // The disk is full or read-only, so nothing will be kept there either.
    }
  }
}

function makeTools({ caches, config }: ToolFolders, { home, rules }: RuleSet) {
  makeUsedFolder(path.dirname(caches))
  for (const folder of [caches, config]) mkdirSync(folder, { recursive: true, mode: 0o700 })
  // Creates links to the person's own settings, so that programs find those that the chat was given or could ask for. A link gives no
  // access by itself. A program that follows one to a closed place is told what to ask for.
  const persons = path.join(home, '.config')
  for (const { level, path: place, source } of rules)
    if (path.dirname(place) === persons && source !== 'system' && level !== 'never' && lstatSync(place, { throwIfNoEntry: false }))
      putLink(place, path.join(config, path.basename(place)))
}

function putLink(place: string, link: string) {
  if (lstatSync(link, { throwIfNoEntry: false })) return
  try {
    symlinkSync(place, link)
  } catch (error) {
    // A program of the chat has just created something there.
    if (codeOf(error) !== 'EEXIST') throw error
  }
}

function ownTemp(layout: Layout, places: readonly string[]): ChatTemp | undefined {
  const { ownTemp: folder } = layout
  if (folder === undefined) return undefined
  makeUsedFolder(folder)
  const { uutilsDir } = getWorkspaceConfig()
  const programs = [process.execPath, ...[RG_DISK_PATH, uutilsDir].filter((place) => place !== undefined)]
  const mounted = mountsOf(layout).map(({ hostRoot }) => hostRoot)
  return { folder, kept: placesInTemp([...mounted, ...places, ...programs]) }
}

/** On a Mac, the app is a folder that the programs it starts may have to read. */
function ownBundle(): string[] {
  const bundle = process.platform === 'darwin' ? /^.*?\.app(?=\/)/.exec(process.execPath)?.[0] : undefined
  return bundle ? [bundle] : []
}

/** The folder of the runtime's programs, and the folders to which its entries lead. Programs are added while the app runs. */
const toolBinFolders = (bin: string): string[] => [
  ...new Set([bin, ...ownNamesIn(bin).flatMap((name) => folderOfTarget(path.join(bin, name)))]),
]

function folderOfTarget(entry: string): string[] {
  try {
    return [path.dirname(realpathSync(entry))]
  } catch {
    // The link is broken, so there is nothing to run.
    return []
  }
}
