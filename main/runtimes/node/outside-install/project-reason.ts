import { lstatSync, opendirSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { parseAllDocuments } from 'yaml'
import { isName, isRegistryRange, packageNameOf } from '../registry-packages.ts'

// Why an install into a project has to stay in the sandbox: pnpm would run something there, or follow something that leads elsewhere.
// Anything unclear counts as a reason.

/** pnpm runs or obeys these files whatever its command line says. */
const SANDBOX_ONLY_FILES = ['.npmrc', '.pnpmfile.cjs', '.pnpmfile.mjs', 'pnpmfile.js', 'pnpmfile.cjs', 'pnpmfile.mjs']
/** `resolutions` and `overrides` also say where packages come from. */
const DEPENDENCY_FIELDS = ['dependencies', 'devDependencies', 'optionalDependencies', 'peerDependencies', 'resolutions', 'overrides']
const IMPORTER_FIELDS = ['dependencies', 'devDependencies', 'optionalDependencies']
const LOCKFILE_KEYS = ['lockfileVersion', 'settings', 'importers', 'packages', 'snapshots', 'time', 'ignoredOptionalDependencies']
const WORKSPACE_SETTINGS = [
  'allowBuilds',
  'autoInstallPeers',
  'ignoredBuiltDependencies',
  'onlyBuiltDependencies',
  'saveExact',
  'savePrefix',
  'strictPeerDependencies',
]
const MAX_WALKED_ENTRIES = 100_000

type Entries = Record<string, unknown>

/** Returns the first reason found; undefined if there is none. */
export function projectReason(project: string): string | undefined {
  const at = (name: string) => path.join(project, name)
  const present = SANDBOX_ONLY_FILES.find((name) => kindAt(at(name)) !== 'absent')
  if (present) return `the project has ${present}`
  return (
    fileReason(at('package.json'), (text) => {
      const manifest = parsed(() => JSON.parse(text) as unknown)
      return manifest ? manifestReason(manifest.value) : 'package.json does not parse'
    }) ??
    fileReason(at('pnpm-lock.yaml'), lockfileReason) ??
    fileReason(at('pnpm-workspace.yaml'), workspaceManifestReason) ??
    aboveReason(project) ??
    modulesReason(project)
  )
}

function aboveReason(project: string) {
  const above = workspaceAbove(project)
  return above && `${above} is above the project`
}

function modulesReason(project: string): string | undefined {
  const modules = path.join(project, 'node_modules')
  const kind = kindAt(modules)
  if (kind === 'absent') return undefined
  if (kind !== 'folder') return 'node_modules is not a folder'
  const leading = linkOutOf(project)
  if (leading) return `${leading} leads out of the project`
  return (
    // pnpm removes packages that are listed in this file but no longer wanted. If the project has no lockfile, it installs from this one.
    fileReason(path.join(modules, '.pnpm', 'lock.yaml'), (text) => lockfileReason(text, 'node_modules/.pnpm/lock.yaml')) ??
    fileReason(path.join(modules, '.modules.yaml'), modulesRecordReason)
  )
}

/** pnpm removes packages from `node_modules` by the names in this record. */
function modulesRecordReason(text: string): string | undefined {
  const [record = null] = parsedYaml(text) ?? []
  if (!isRecord(record) || record['hoistedAliases'] !== undefined) return 'node_modules/.modules.yaml is malformed'
  const { hoistedDependencies = {} } = record
  const isPlain = isRecord(hoistedDependencies) && Object.values(hoistedDependencies).every(namesPackages)
  return isPlain ? undefined : 'node_modules/.modules.yaml is malformed'
}

/** Any other name would be a path that pnpm could write to or remove. */
const namesPackages = (entries: unknown): entries is Entries => isRecord(entries) && Object.keys(entries).every(isName)

function fileReason(file: string, reasonOf: (text: string) => string | undefined): string | undefined {
  const kind = kindAt(file)
  if (kind === 'absent') return undefined
  const read = kind === 'file' ? parsed(() => readWholeNow(file).toString()) : undefined
  return read ? reasonOf(read.value) : `${path.basename(file)} is not a plain file`
}

function kindAt(place: string): 'absent' | 'file' | 'folder' | 'other' {
  try {
    const stats = lstatSync(place, { throwIfNoEntry: false })
    if (!stats) return 'absent'
    return stats.isFile() ? 'file' : stats.isDirectory() ? 'folder' : 'other'
  } catch {
    // The file may not be looked at.
    return 'other'
  }
}

/** Checks a parsed `package.json`. */
function manifestReason(manifest: unknown): string | undefined {
  if (!isRecord(manifest)) return 'package.json is not an object'
  const { engines } = manifest
  if (manifest['devEngines'] !== undefined || (isRecord(engines) && engines['runtime'] !== undefined)) return 'package.json names a runtime'
  // pnpm would download that package manager and let it do the install.
  if (manifest['packageManager'] !== undefined) return 'package.json names a package manager'
  if (manifest['pnpm'] !== undefined) return 'package.json has settings of pnpm'
  for (const field of DEPENDENCY_FIELDS) {
    const wanted = manifest[field]
    if (wanted === undefined) continue
    if (!isRecord(wanted)) return `package.json ${field} is not an object`
    const other = Object.entries(wanted).find(([name, range]) => !isName(name) || typeof range !== 'string' || !isRegistryRange(range))
    if (other) return `package.json ${field} names ${other[0]}`
  }
  return undefined
}

/** Checks a lockfile. pnpm trusts it about where each package comes from, including indirect dependencies. */
function lockfileReason(text: string, name = 'pnpm-lock.yaml'): string | undefined {
  const documents = parsedYaml(text)
  if (!documents) return `${name} does not parse`
  for (const lockfile of documents) {
    const reason = lockfile === null ? undefined : lockfileDocumentReason(lockfile)
    if (reason) return `${name} ${reason}`
  }
  return undefined
}

function lockfileDocumentReason(lockfile: unknown): string | undefined {
  if (!isRecord(lockfile)) return 'is not an object'
  const unknownKey = Object.keys(lockfile).find((key) => !LOCKFILE_KEYS.includes(key))
  if (unknownKey !== undefined) return `has ${unknownKey}`
  const { importers = {}, packages = {}, snapshots = {} } = lockfile
  if (!isRecord(importers) || !isRecord(packages) || !isRecord(snapshots)) return 'is malformed'
  for (const [id, importer] of Object.entries(importers)) {
    const reason = id === '.' && isRecord(importer) ? importerReason(importer) : `has the importer ${id}`
    if (reason) return reason
  }
  for (const [id, entry] of Object.entries(packages)) {
    const resolution = isRecord(entry) ? entry['resolution'] : undefined
    const isRegistrys =
      isRecord(resolution) && Object.keys(resolution).join() === 'integrity' && typeof resolution['integrity'] === 'string'
    if (!isRegistrys || !isName(packageNameOf(id))) return `resolves ${id} off the registry`
  }
  for (const [id, snapshot] of Object.entries(snapshots)) {
    if (!isRecord(snapshot)) return `has the snapshot ${id}`
    const linked = [snapshot['dependencies'], snapshot['optionalDependencies']]
    if (!linked.every((each) => each === undefined || (namesPackages(each) && Object.values(each).every(isPlainVersion))))
      return `snapshot ${id} links off the registry`
  }
  return undefined
}

function importerReason(importer: Entries): string | undefined {
  for (const [field, entries] of Object.entries(importer)) {
    if (!IMPORTER_FIELDS.includes(field)) return `has ${field}`
    if (!isRecord(entries)) return `${field} is malformed`
    const other = Object.entries(entries).find(([name, entry]) => {
      const { specifier, version } = isRecord(entry) ? entry : {}
      return !isName(name) || typeof specifier !== 'string' || !isRegistryRange(specifier) || !isPlainVersion(version)
    })
    if (other) return `names ${other[0]}`
  }
  return undefined
}

const isPlainVersion = (version: unknown) => typeof version === 'string' && !version.includes(':')

function workspaceManifestReason(text: string): string | undefined {
  const documents = parsedYaml(text)
  if (!documents || documents.length > 1) return 'pnpm-workspace.yaml does not parse'
  const [settings = null] = documents
  if (settings === null) return undefined
  if (!isRecord(settings)) return 'pnpm-workspace.yaml is not an object'
  const other = Object.keys(settings).find((key) => !WORKSPACE_SETTINGS.includes(key))
  return other === undefined ? undefined : `pnpm-workspace.yaml sets ${other}`
}

/** The workspace above a project, searched for in the same way as pnpm does. */
export function workspaceAbove(project: string): string | undefined {
  if (kindAt(path.join(project, 'pnpm-workspace.yaml')) !== 'absent') return undefined
  for (let folder = path.dirname(project); folder !== path.dirname(folder); folder = path.dirname(folder)) {
    const misnamed = path.join(folder, 'pnpm-workspace.yml')
    if (kindAt(misnamed) !== 'absent') return misnamed
    const manifest = path.join(folder, 'pnpm-workspace.yaml')
    if (kindAt(manifest) === 'absent') continue
    if (kindAt(path.join(project, 'package.json')) === 'absent') return manifest
    const documents = parsed(() => readWholeNow(manifest).toString())
    const settings = documents && parsedYaml(documents.value)?.[0]
    // Without a list of packages, a workspace contains only its own folder.
    return settings === undefined || (isRecord(settings) && settings['packages'] !== undefined) ? manifest : undefined
  }
  return undefined
}

/** A link in `node_modules` that leads out of the project. pnpm would write through it. */
function linkOutOf(project: string): string | undefined {
  const modules = path.join(project, 'node_modules')
  const folders = [modules]
  let walked = 0
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    try {
      const opened = opendirSync(folder)
      try {
        for (let entry = opened.readSync(); entry; entry = opened.readSync()) {
          if (++walked > MAX_WALKED_ENTRIES) return modules
          const place = path.join(folder, entry.name)
          if (entry.isDirectory()) folders.push(place)
          else if (entry.isSymbolicLink() && !staysIn(project, place)) return place
        }
      } finally {
        opened.closeSync()
      }
    } catch {
      // The folder can't be read, so it may contain anything.
      return folder
    }
  }
  return undefined
}

function staysIn(project: string, link: string): boolean {
  const target = parsed(() => realpathSync.native(link))
  return target !== undefined && isAtOrIn(project, target.value)
}

/** The documents of a YAML text; undefined if it can't be parsed or has a key twice. */
function parsedYaml(text: string): unknown[] | undefined {
  // YAML parsers disagree about merged keys.
  if (text.includes('<<')) return undefined
  const read = parsed(() => parseAllDocuments(text))?.value
  if (!read) return undefined
  if ('empty' in read) return [null]
  if (read.some(({ errors, warnings }) => errors.length > 0 || warnings.length > 0)) return undefined
  return parsed(() => read.map((document): unknown => document.toJS({ maxAliasCount: 0 }) ?? null))?.value
}

function parsed<Value>(read: () => Value): { value: Value } | undefined {
  try {
    return { value: read() }
  } catch {
    return undefined
  }
}
