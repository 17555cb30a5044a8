import { formerVersion, isWrittenHere, type DraftRecord, type FormerVersion } from '../draft-record.ts'
import type { DraftServices } from './services.ts'

/** Whether the draft is a reply that was last written in this computer's box. */
export const isInBoxHere = ({ device }: Pick<DraftServices, 'device'>, record: DraftRecord): boolean =>
  device !== undefined && record.shown?.chatId !== undefined && !record.claimed && !record.shown.elsewhere && isWrittenHere(record)

/** Lets the next run tell which drafts only this computer has written. */
export async function noteOwnDrafts(services: DraftServices): Promise<void> {
  const { isDiskThere, logger, notes, records, rootDir } = services
  if (!(await isDiskThere())) return
  const own = records
    .all()
    .flatMap(({ id, onDisk, shown: draft }): [string, string][] => (onDisk && draft && !draft.isFromElsewhere ? [[id, onDisk.text]] : []))
  const replies = records
    .all()
    .flatMap((record): [string, FormerVersion][] =>
      record.onDisk && record.shown?.words.trim() && isInBoxHere(services, record)
        ? [[record.id, formerVersion(record.onDisk, rootDir)]]
        : [],
    )
  await notes
    ?.keepOwn(new Map(own), new Map(replies))
    .catch((error: unknown) => logger.error('Could not note which drafts began here', error))
}
