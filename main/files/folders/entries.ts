import type { ComputerEntry } from '../../../src/shared/computer-folder-patch.ts'
import { joinHostPath } from '../../../src/shared/host-path.ts'
import { getMimeType } from '../../uploads/mime-type.ts'
import type { FinderEntry } from '../../base/mac/mac-services.ts'
import type { Row } from '../disk/looks.ts'

/** What is known about a folder besides its entries. Kept for reading single entries again. */
export type FolderNotes = {
  /** Keyed by the name in composed form (NFC). */
  finder: ReadonlyMap<string, FinderEntry>
  hiddenNames: ReadonlySet<string>
}
export const NO_NOTES: FolderNotes = { finder: new Map(), hiddenNames: new Set() }

/** Where an alias leads: the name of its target, and what was found there. */
export type AliasTarget = { name: string; row: Row }

/** One entry as windows get it. An alias looks like its target, but stays in its own place. */
export function describeEntry(folder: string, own: Row, { finder, hiddenNames }: FolderNotes, target?: AliasTarget): ComputerEntry {
  const [name] = own
  const facts = finder.size ? finder.get(name.normalize('NFC')) : undefined
  const [, ino, createdAt, modifiedAt, size, changedAt] = target?.row ?? own
  const isHidden = hiddenNames.has(name) || (facts?.hidden && !name.startsWith('.'))
  const entry = { name, path: joinHostPath(folder, name), ...(isHidden && { hidden: true as const }) }
  if (createdAt === undefined || modifiedAt === undefined) return { kind: 'file', ...entry }
  const times = { createdAt, modifiedAt, ...(ino && { ino }) }
  const dot = name.lastIndexOf('.')
  const shown = facts?.hidesExtension && dot > 0 ? { displayName: name.slice(0, dot) } : {}
  if (size !== undefined)
    return { kind: 'file', ...entry, ...times, changedAt, size, mimeType: getMimeType(target?.name ?? name), ...shown }
  if (!facts?.package) return { kind: 'folder', ...entry, ...times }
  return { kind: 'file', ...entry, package: true, ...times, ...(facts.kind && { typeName: facts.kind }), ...shown }
}
