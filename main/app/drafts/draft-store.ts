import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { Draft } from '../../../src/shared/drafts.ts'
import { formerVersion, onDiskFrom, type FormerVersion } from './draft-record.ts'
import { applyingBatches } from './store/apply-batches.ts'
import { followDraftsFolder } from './store/follow-folder.ts'
import { createDraftIntake } from './store/read-draft.ts'
import { followRefusedDrafts } from './store/refused-drafts.ts'
import { createDraftRemoval } from './store/remove-drafts.ts'
import { createDraftServices, type DraftStoreOptions, type Exclusively } from './store/services.ts'
import { stagingPasted } from './store/stage-pasted.ts'
import { createDraftWriter } from './store/write-drafts.ts'

export type DraftStore = ReturnType<typeof createDraftStore>

/**
 * The drafts of a workspace. When `apply` resolves, a window's batch has been written to the files, or is safe in the refuge. File managers,
 * sync services and other devices change the same files, and `reconcile` reads their changes.
 */
export function createDraftStore(options: DraftStoreOptions) {
  const services = createDraftServices(options)
  const { changes, reader, records, rootDir } = services
  const { put, recordOf, snapshot, tellNews } = records
  const exclusively: Exclusively = (change) =>
    inTurn(`drafts of ${rootDir}`, async () => {
      try {
        return await change()
      } finally {
        await refused.settle()
      }
    })

  const writer = createDraftWriter(services, () => {
    refused.retryLater()
  })
  const intake = createDraftIntake(services, writer)
  const refused = followRefusedDrafts(services, { ...intake, ...writer, exclusively })
  const { writeAgain } = refused
  const lookLater = () => {
    folder.lookLater()
  }
  const removal = createDraftRemoval(services, { ...intake, ...writer, exclusively, lookLater })
  const folder = followDraftsFolder(services, { ...intake, ...removal, exclusively, writeAgain })
  const apply = applyingBatches(services, { ...intake, ...removal, ...writer, exclusively, refused })
  const stage = stagingPasted(services, { ...intake, ...writer, exclusively, refused })

  /** Takes in a version that was written in another place. `former` is what was here then. */
  const bring = (draft: Draft, former: FormerVersion | undefined): Promise<void> =>
    exclusively(async () => {
      const { id } = draft
      const onDisk = former && onDiskFrom(former, rootDir)
      put({ ...recordOf(id), isUnwritten: true, onDisk, shown: draft, touchedIn: changes.next() })
      try {
        const files = await reader.filesOf(id)
        if (files.length) await intake.takeIn(intake.pick(id, files))
      } catch {
        // The disk gives no answer. What it has is compared once it does.
      }
      const record = recordOf(id)
      const { attached = [], inFolder = [] } = record.shown ?? {}
      const others = attached.filter((item) => !inFolder.some(({ path }) => path === item.path))
      // As when the folder is first read, all that lies there belongs to the draft.
      if (record.shown && inFolder.length) put({ ...record, shown: { ...record.shown, attached: [...inFolder, ...others] } })
      await writeAgain(id).catch(refused.retryLater)
      tellNews()
    })

  /** What the disk has of a draft, and whether it still refuses the version on show. */
  function writtenOf(id: string): { isBehind: boolean; version: FormerVersion | undefined } {
    const { isUnwritten, onDisk } = recordOf(id)
    return { isBehind: isUnwritten, version: onDisk && formerVersion(onDisk, rootDir) }
  }

  const { hasUnsaved, isAllSafe } = refused
  const { reconcile } = folder
  return { load: reconcile, reconcile, snapshot, apply, bring, stage, trash: removal.trash, hasUnsaved, isAllSafe, writtenOf }
}
