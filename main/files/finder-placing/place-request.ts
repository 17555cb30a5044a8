import type { FileIdentity } from '../actions/identity.ts'
import type { NameRules } from './names.ts'

export type PlaceOp = 'copy' | 'move'
/** A `package` is a folder that the system shows as a file; `other` is a pipe, a socket or a device. */
export type ThingKind = 'file' | 'folder' | 'package' | 'link' | 'other'

/** What to do with a thing whose name is taken. */
export type ClashAnswer = 'replace' | 'keep-both' | 'skip'

/** A name in the destination. Its identity was looked at only where a source wants the name. */
export type PlaceEntry = { name: string; kind: ThingKind; identity: FileIdentity | null }

export type PlaceSource = {
  /** As asked. */
  path: string
  name: string
  kind: ThingKind
  identity: FileIdentity
  /** Its folder and those above, closest first. */
  above: FileIdentity[]
  /** A link's own disk, not that of where it leads. */
  onDestinationDisk: boolean
}

/** All that the planner needs to know, as the disk was when it was asked. */
export type PlaceRequest = {
  op: PlaceOp
  /** `chain`: the folder itself and those above, closest first, by which it is told from its own contents. */
  folder: { path: string; chain: FileIdentity[] }
  entries: PlaceEntry[]
  /** Without those that are gone, in the order asked. */
  sources: PlaceSource[]
  /** Those that the account may not look at. */
  refused: { source: string; error: unknown }[]
  names: NameRules
  /** By the sources' paths. */
  answers: Readonly<Record<string, ClashAnswer>>
  copyName: (stem: string, number: number) => string
  numberedName: (stem: string, number: number) => string
  join: (folder: string, name: string) => string
  /** Copies beside their sources get a number, not the system's word for a copy. */
  numbersInPlace?: boolean
  /** What the person saw when they agreed to replace it, by the sources' paths. */
  replacing?: Readonly<Record<string, FileIdentity>>
  /** Tells this placing's passing names from those of others. */
  token: string
}
