import { createHash } from 'node:crypto'
import { stat, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { open, readdirSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { repositoryAround } from '../../shell/paths/repositories.ts'

/** Since when the repository around a file has kept exactly this text, in milliseconds: in a commit, or because it was put aside. */
export async function keptByGitAt(file: string, text: string): Promise<number | undefined> {
  const repository = repositoryAround(path.dirname(file))
  if (!repository) return undefined
  const objects = path.join(repository.commonDir, 'objects')
  const id = createHash('sha1')
    .update(`blob ${Buffer.byteLength(text)}\0${text}`)
    .digest()
  const name = id.toString('hex')
  const own = await stat(path.join(objects, name.slice(0, 2), name.slice(2))).catch(() => undefined)
  if (own) return own.mtimeMs
  try {
    using packs = holdJudged(path.join(objects, 'pack'))
    for (const each of readdirSync(packs)) {
      if (!each.endsWith('.idx')) continue
      await using list = await open(packs.at(each), READ_FLAGS)
      if (await isListed(list, id)) return (await list.stat()).mtimeMs
    }
  } catch {
    // It is damaged, or being packed. Then nothing is known of it.
  }
  return undefined
}

/** The ids stand in order, after a table that says how many begin with up to which byte. */
const [TABLE_AT, IDS_AT, ID_BYTES] = [8, 8 + 256 * 4, 20]

async function isListed(list: FileHandle, id: Buffer): Promise<boolean> {
  const read = async (from: number, length: number) => (await list.read(Buffer.alloc(length), 0, length, from)).buffer
  const table = await read(TABLE_AT, IDS_AT - TABLE_AT)
  const [from, to] = [id[0] ? table.readUInt32BE((id[0] - 1) * 4) : 0, table.readUInt32BE(id[0] * 4)]
  return (await read(IDS_AT + from * ID_BYTES, (to - from) * ID_BYTES)).includes(id)
}
