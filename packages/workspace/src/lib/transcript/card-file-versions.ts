import type { MessageId } from '../ids/store-id.ts'
import type { DataParts } from '../session-message/data-parts/catalogue.ts'
import type { TranscriptMessage } from './transcript-message.ts'

/** Which version of a file a reply's card shows. */
export type CardFileVersion = {
  /** A later turn changed the file, and there is no copy of this version to show. */
  changedSince: boolean
  /** The version's number, if the file has more than one version. */
  number?: number
  /** The path of the saved copy to show instead of the current file. */
  copy?: string
}

type Versions = DataParts['fileVersions']

/**
 * The versions to show, by message and by the path in its reply. Files that aren't listed are shown as they are now. Files are identified
 * by where they are, so that two with the same name are never confused.
 */
export function cardFileVersions(
  messages: readonly Pick<TranscriptMessage, 'id' | 'parts'>[],
): Map<MessageId, Map<string, CardFileVersion>> {
  const notes = messages.flatMap(({ id, parts }) =>
    parts.flatMap((part) => (part.type === 'data-fileVersions' ? [{ id, versions: part.data }] : [])),
  )
  const newest = new Map<string, { hash: string; number: number }>()
  for (const { versions } of notes)
    for (const { hash, hostPath, number = 0 } of versions.files)
      newest.set(hostPath, { hash, number: Math.max(number, newest.get(hostPath)?.number ?? 0) })

  const drawn = new Map<MessageId, Map<string, CardFileVersion>>()
  for (const { id, versions } of notes) {
    if (versions.kind) continue
    for (const file of versions.files) {
      const version = versionOf(file, newest.get(file.hostPath))
      if (version) drawn.set(id, (drawn.get(id) ?? new Map<string, CardFileVersion>()).set(file.path, version))
    }
  }
  return drawn
}

function versionOf({ copy, hash, number }: Versions['files'][number], newest = { hash, number: 0 }): CardFileVersion | undefined {
  const isChanged = newest.hash !== hash
  const numbered = newest.number > 1 && number !== undefined ? { number } : {}
  if (!isChanged) return 'number' in numbered ? { changedSince: false, ...numbered } : undefined
  return copy === undefined ? { changedSince: true, ...numbered } : { changedSince: false, copy, ...numbered }
}
