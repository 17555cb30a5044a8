import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Draft } from '../../../src/shared/drafts.ts'
import { formerVersion, type FormerVersion } from './draft-record.ts'
import type { DraftRecords } from './draft-records.ts'
import type { createPastedData } from './pasted-data.ts'

/** Keeps what a disk refuses until it takes it. */
export type Refuge = {
  /** Returns whether the version is safe there. */
  keep: (draft: Draft, former: FormerVersion | undefined) => Promise<boolean>
  drop: (id: string) => void
}

type RefusedDraftsServices = {
  exclusively: (change: () => Promise<void>) => Promise<void>
  logger: Pick<Logger, 'error'>
  pasted: ReturnType<typeof createPastedData>
  records: DraftRecords
  refuge: Refuge | undefined
  retryAfterMs: number
  rootDir: string
  writeAgain: (id: string) => Promise<void>
}

/** Looks after the drafts that their disk didn't accept: the refuge keeps them, and they are tried again until they are written. */
export function followRefusedDrafts(services: RefusedDraftsServices) {
  const { exclusively, logger, pasted, records, refuge, retryAfterMs, rootDir, writeAgain } = services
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
