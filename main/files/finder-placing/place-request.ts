import type { FileIdentity } from '../../base/files/identity.ts'
import type { NameRules } from './names.ts'

export type PlaceOp = 'copy' | 'move'
/** A `package` is a folder that the system shows as a file. `other` is a pipe, a socket or a device. */
export type ThingKind = 'file' | 'folder' | 'package' | 'link' | 'other'

/** What to do with a thing whose name is taken. */
export type ClashAnswer = 'replace' | 'keep-both' | 'skip'

/** A name in the destination. `identity` is only looked up if a source wants the name. */
export type PlaceEntry = { name: string; kind: ThingKind; identity: FileIdentity | null }

export type PlaceSource = {
  /** The path as it was given. */
  path: string
  name: string
  kind: ThingKind
  identity: FileIdentity
  /** The folders above it, closest first. */
  above: FileIdentity[]
  /** For a link, this is about its own disk and not the one it leads to. */
  onDestinationDisk: boolean
}

/** Everything the planner needs to know, as the disk was at the time of asking. */
export type PlaceRequest = {
  op: PlaceOp
  /** `chain` is the folder itself and those above it, closest first. It shows whether a source contains the folder. */
  folder: { path: string; chain: FileIdentity[] }
  entries: PlaceEntry[]
  /** In the order given, without those that are gone. */
  sources: PlaceSource[]
  /** Sources that the account may not look at. */
  refused: { source: string; error: unknown }[]
  names: NameRules
  /** Keyed by the sources' paths. */
  answers: Readonly<Record<string, ClashAnswer>>
  copyName: (stem: string, number: number) => string
  numberedName: (stem: string, number: number) => string
  join: (folder: string, name: string) => string
  /** Copies beside their sources get a number instead of the system's word for a copy. */
  numbersInPlace?: boolean
  /** What the person saw when they agreed to replace it, keyed by the sources' paths. */
  replacing?: Readonly<Record<string, FileIdentity>>
  /** Keeps the temporary names of this placing apart from those of others. */
  token: string
}
