/*
 * Gives pasted data a file in its draft's folder and hands back the path and size. A request first
 * reserves its path while no other change to the drafts runs, then writes the bytes outside that
 * turn, so that large data doesn't hold up other changes. The record's map from item to path links
 * the requests for one item, while a set shared by all requests holds the paths still being
 * written.
 */
import path from 'node:path'
import { StageRequestSchema, type StagedItem } from '../../../../src/shared/drafts.ts'
import type { OnDisk } from '../draft-record.ts'
import { pastedName } from '../pasted-name.ts'
import type { DraftIntake } from './read-draft.ts'
import type { RefusedDrafts } from './refused-drafts.ts'
import type { DraftServices, Exclusively } from './services.ts'
import type { DraftWriter } from './write-drafts.ts'

type Parts = Pick<DraftIntake, 'refresh'> &
  Pick<DraftWriter, 'writeOrThrow'> & { exclusively: Exclusively; refused: Pick<RefusedDrafts, 'retryLater'> }

/** Returns what writes pasted data, or a piece of it, into the folder of its draft. */
export function stagingPasted(services: DraftServices, parts: Parts): (request: unknown) => Promise<StagedItem> {
  const { disk, isThere, pasted, records } = services
  const { exclusively, refresh, refused, writeOrThrow } = parts
  const { put, recordOf, tell, tellNews } = records
  /** Files that are being pasted. */
  const arriving = new Set<string>()

  async function stage(request: unknown): Promise<StagedItem> {
    const { draftId, itemId, name, ...data } = StageRequestSchema.parse(request)
    const wanted = pastedName(name)
    if (wanted === undefined) throw new Error('What was pasted has no name to keep it by')
    const file = await exclusively(async () => {
      await refresh(draftId)
      if (!recordOf(draftId).shown) throw new Error(`No draft ${draftId} to paste into`)
      const { dir } = await placeFor(draftId)
      // Read only now, because placeFor may have written the draft, and the put below would
      // otherwise bring back an older record.
      const record = recordOf(draftId)
      const before = record.pasted.get(itemId)
      // Names without a file in the folder yet: two pastes of "a.png" at once must not get the
      // same one.
      const taken = [...arriving, ...pasted.waitingIn(dir).map((item) => item.path)]
      // A later piece with the same itemId goes on in the same file, unless the draft's folder has
      // changed since.
      const place =
        before !== undefined && path.dirname(before) === dir ? before : path.join(dir, await disk.do('freeNameIn', dir, wanted, taken))
      put({ ...record, pasted: new Map([...record.pasted, [itemId, place]]) })
      arriving.add(place)
      return place
    })
    try {
      const size =
        'copyOf' in data ? await pasted.copy(file, data.copyOf) : await pasted.write(file, Buffer.from(data.content, 'base64'), data.from)
      if (pasted.waitingIn(path.dirname(file)).some((item) => item.path === file)) {
        // The folder doesn't have it, but the draft does.
        await exclusively(() => refresh(draftId))
        tellNews()
        refused.retryLater()
      }
      return { path: file, size }
    } finally {
      // Runs after a failure too, but the record keeps the path, so another request for the item
      // can reuse it.
      arriving.delete(file)
    }
  }

  async function placeFor(id: string): Promise<OnDisk> {
    const { onDisk: known } = recordOf(id)
    if (known && (await isThere(known.dir))) return known
    try {
      // Forced, since a draft without a folder needs one before anything can be pasted.
      const made = await writeOrThrow(id, { forced: true })
      if (made) {
        tell()
        return made
      }
    } catch (error) {
      throw new Error(`Could not make a folder for draft ${id}`, { cause: error })
    }
    throw new Error(`Could not make a folder for draft ${id}`)
  }

  return stage
}
