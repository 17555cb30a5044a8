/*
 * Takes a snapshot of the disk for copying or moving paths into a folder, without changing
 * anything there. The destination is read first, then the sources one after another, and its
 * entries last, since only names that a source wants have their identity looked up. Folder chains
 * for the destination and for each source's parent come from the same walk, so they can be
 * compared. A source that may not be read is set aside and one that is gone is dropped, while an
 * unreadable destination rejects the whole call.
 */
import { randomUUID } from 'node:crypto'
import { lstat, readdir, realpath } from 'node:fs/promises'
import path from 'node:path'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { thisMac } from '../../base/mac/mac-services.ts'
import { identityOf, isMissing, type FileIdentity } from '../../base/files/identity.ts'
import { personsFolder } from '../../permissions/places/persons-place.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { copyName, nameKey, numberedName, probeNames } from './names.ts'
import type { ClashAnswer, PlaceEntry, PlaceOp, PlaceRequest, PlaceSource, ThingKind } from './place-request.ts'

export type PlaceAsked = {
  op: PlaceOp
  folder: string
  paths: readonly string[]
  answers?: Readonly<Record<string, ClashAnswer>>
  numbersInPlace?: boolean
  replacing?: Readonly<Record<string, FileIdentity>>
}

type GatherServices = {
  probe?: typeof probeNames
  packagesIn?: (folder: string) => Promise<ReadonlySet<string>>
}

const NO_PACKAGES: ReadonlySet<string> = new Set()

/** The names of a folder's packages: folders that the Finder shows as files. Empty on other systems. */
async function finderPackages(folder: string, finderEntries = thisMac.finderEntries): Promise<ReadonlySet<string>> {
  const entries = await finderEntries(folder)
  // Names are composed here and again at each lookup, so “é” matches whether it is stored as one
  // character or two.
  return new Set(entries.flatMap((entry) => (entry.package ? [entry.name.normalize('NFC')] : [])))
}

/** Reads from the disk what the planner needs to know. Rejects if the destination isn't a folder that can be read. */
export async function gatherPlaceRequest(asked: PlaceAsked, services: GatherServices = {}): Promise<PlaceRequest> {
  const { probe = probeNames, packagesIn = finderPackages } = services
  const folder = await personsFolder(asked.folder)
  // If the packages can't be listed, they count as plain folders and the placing goes on.
  const packagesOf = onceEach((at: string) => packagesIn(at).catch(() => NO_PACKAGES))
  const chainOf = onceEach(chainAbove)
  const realOf = onceEach((at: string) => realpath(at))
  const [chain, names, listed] = await Promise.all([chainOf(folder), probe(folder), readdir(folder, { withFileTypes: true })])
  const sources: PlaceSource[] = []
  const refused: PlaceRequest['refused'] = []
  // The set drops only paths that are spelled the same.
  for (const given of new Set(asked.paths)) {
    const at = path.resolve(given)
    // Only a refusal to read is kept for this source. Other errors end the whole call.
    const identity = await identityOf(at).catch((error: unknown) => {
      if (!readRefusalOf(error)) throw error
      refused.push({ source: given, error })
      return null
    })
    if (!identity) continue
    // Only the parent is resolved. Resolving the source itself would turn a link into what it
    // leads to.
    const above = await realOf(path.dirname(at))
    const [name, packages] = [path.basename(at), await packagesOf(above)]
    const kind = kindOf(await lstat(at), packages.has(name.normalize('NFC')))
    sources.push({ path: given, name, kind, identity, above: await chainOf(above), onDestinationDisk: identity.dev === chain[0].dev })
  }
  // Where case is ignored, a source “Photo.JPG” has the key “photo.jpg”, so an entry “PHOTO.jpg”
  // is looked up too.
  const wanted = new Set(sources.map((source) => nameKey(source.name, names)))
  const packages = await packagesOf(folder)
  const entries: PlaceEntry[] = []
  // There may be a hundred thousand entries, and only a few matter here. Do nothing for the others.
  for (const entry of listed) {
    const { name } = entry
    // An entry whose lookup fails is still listed, so its name stays taken.
    const identity = wanted.has(nameKey(name, names)) ? await identityOf(path.join(folder, name)).catch(() => null) : null
    entries.push({ name, kind: kindOf(entry, packages.size > 0 && packages.has(name.normalize('NFC'))), identity })
  }
  const { answers = {}, numbersInPlace, op, replacing } = asked
  return {
    op,
    folder: { path: folder, chain },
    entries,
    sources,
    refused,
    names,
    answers,
    copyName,
    numberedName,
    join: path.join,
    ...(numbersInPlace !== undefined && { numbersInPlace }),
    ...(replacing && { replacing }),
    token: randomUUID().slice(0, 8),
  }
}

type Kinds = Record<'isDirectory' | 'isFile' | 'isSymbolicLink', () => boolean>

function kindOf(found: Kinds, isPackage: boolean): ThingKind {
  if (found.isSymbolicLink()) return 'link'
  if (found.isDirectory()) return isPackage ? 'package' : 'folder'
  return found.isFile() ? 'file' : 'other'
}

/** A folder and those above it, closest first, as far as they can be looked at. */
async function chainAbove(folder: string): Promise<FileIdentity[]> {
  const chain: FileIdentity[] = []
  for (let at = folder; ; at = path.dirname(at)) {
    const identity = await identityOf(at).catch((error) => {
      // The closest folder must be readable. One further up that can't be looked at is left out
      // and the walk goes on, so the chain can have gaps.
      if (chain.length && (codeOf(error) === 'EACCES' || codeOf(error) === 'EPERM' || isMissing(error))) return null
      throw error
    })
    if (identity) chain.push(identity)
    // The root is its own parent, and has been added by now.
    if (path.dirname(at) === at) return chain
  }
}
