import type { Draft } from '../../../../src/shared/drafts.ts'
import { formerVersion, hasNewWords, withoutDraft, type FormerVersion } from '../draft-record.ts'
import type { DraftIntake } from './read-draft.ts'
import type { DraftServices, Exclusively } from './services.ts'
import type { DraftWriter } from './write-drafts.ts'

/** Keeps what a disk refuses until it takes it. */
export type Refuge = {
  /** Returns whether the version is safe there. */
  keep: (draft: Draft, former: FormerVersion | undefined) => Promise<boolean>
  drop: (id: string) => void
}

type Parts = Pick<DraftIntake, 'refresh'> & Pick<DraftWriter, 'write'> & { exclusively: Exclusively }

export type RefusedDrafts = ReturnType<typeof followRefusedDrafts>

/** Looks after the drafts that their disk didn't accept: the refuge keeps them, and they are tried again until they are written. */
export function followRefusedDrafts(services: DraftServices, { exclusively, refresh, write }: Parts) {
  const { disk, isDiskThere, isThere, logger, pasted, reader, records, refuge, retryAfterMs, rootDir } = services
  const { put, recordOf } = records
  /** The unwritten drafts that the refuge has, as it has them. */
  const inRefuge = new Map<string, Draft>()
  let retry: NodeJS.Timeout | undefined

  /** Tries again to write what the disk didn't accept. Returns whether anything is still unwritten. */
  async function hasUnsaved(): Promise<boolean> {
    await exclusively(async () => {
      for (const { id, isUnwritten } of records.all()) if (isUnwritten) await writeAgain(id).catch(() => {})
      records.tellNews()
    })
    const isAllPasted = await pasted.flush()
    return !isAllPasted || records.all().some(({ isUnwritten }) => isUnwritten)
  }

  /**
   * Writes what the disk refused before. Meanwhile, the draft may have been changed or sent on another computer. Then only words that were
   * written here since are still to come.
   */
  async function writeAgain(id: string): Promise<void> {
    if (disk.isSilent()) return retryLater()
    const record = recordOf(id)
    const { onDisk: known, shown: draft } = record
    if (draft && known?.text && (await isDiskThere()) && !(await isThere(known.file)) && !(await reader.filesOf(id)).length) {
      if (!hasNewWords(draft, known)) return put(withoutDraft(record))
      put({ ...record, onDisk: undefined, shown: { ...draft, ...(draft.chatId && { mayBeSent: true }) } })
    }
    await refresh(id)
    await write(id)
  }

  function retryLater() {
    retry ??= setTimeout(() => {
      retry = undefined
      hasUnsaved().then(
        (isLeft) => isLeft && retryLater(),
        (error: unknown) => logger.error('Could not write the drafts again', error),
      )
    }, retryAfterMs).unref()
  }

  return {
    hasUnsaved,
    retryLater,
    writeAgain,
    /** Brings the refuge up to date after a change. */
    async settle() {
      for (const { id, isUnwritten, onDisk: known, shown: draft } of refuge ? records.all() : []) {
        const kept = inRefuge.get(id)
        if (!isUnwritten || !draft) {
          if (inRefuge.delete(id)) refuge?.drop(id)
        } else if (kept !== draft) {
          inRefuge.delete(id)
          if (await refuge?.keep(draft, known && !known.isLone ? formerVersion(known, rootDir) : undefined)) inRefuge.set(id, draft)
        }
      }
    },
    isInRefuge: (id: string) => inRefuge.has(id),
    /** Whether anything unwritten exists only in memory. */
    isAllSafe: () => !pasted.isWaiting() && records.all().every(({ id, isUnwritten }) => !isUnwritten || inRefuge.has(id)),
  }
}
