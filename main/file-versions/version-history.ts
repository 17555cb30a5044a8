import { existsSync } from 'node:fs'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { currentHash } from './keep-version.ts'
import { currentPlacesOf, versionRecords, type VersionRecord } from './version-records.ts'

/** A version as the list of a file's versions shows it. */
type ListedVersion = Pick<VersionRecord, 'from' | 'hash' | 'kind' | 'label' | 'number' | 'size'> & {
  at: Date
  /** Kept only on another computer. */
  away: boolean
  copy?: string
  /** The file holds this version now. */
  now: boolean
}
type VersionHistory = { file: string; versions: ListedVersion[]; viewing?: ListedVersion }

/**
 * A file's versions, newest first; null where the chat kept none. Given the path of a copy, returns its file's versions and which one the
 * copy is.
 */
export async function fileVersionHistory({ chatId, path }: { chatId: ChatId; path: string }): Promise<VersionHistory | null> {
  const records = await versionRecords(chatId)
  const viewed = records.find(({ copy }) => copy === path)
  const file = viewed?.file ?? (await currentPlacesOf(chatId, [path])).get(path) ?? path
  const own = records.filter((record) => record.file === file)
  if (!own.length) return null
  const versions = listed(own).toReversed()
  const current = await currentHash(file)
  const standing = versions.find(({ hash }) => hash === current)
  if (standing) standing.now = true
  const viewing = viewed && versions.find(({ hash, number }) => hash === viewed.hash && number === viewed.number)
  return { file, versions, ...(viewing && { viewing }) }
}

function listed(records: readonly VersionRecord[]): ListedVersion[] {
  const here = thisDevice()
  const versions: ListedVersion[] = []
  for (const { at, copy, device, from, hash, kind, label, number, size } of records) {
    const isHere = device === here
    const standing = isHere && copy !== undefined && existsSync(copy) ? { copy } : {}
    const known = versions.find((version) => version.number === number && version.hash === hash)
    if (known) {
      if (known.copy === undefined && isHere) Object.assign(known, { away: false, ...standing })
      continue
    }
    const source =
      from ??
      (kind === 'restored' ? versions.findLast((version) => version.kind !== 'restored' && version.hash === hash)?.number : undefined)
    versions.push({
      at,
      away: !isHere,
      hash,
      kind,
      label,
      now: false,
      number,
      size,
      ...standing,
      ...(source !== undefined && { from: source }),
    })
  }
  return versions
}
