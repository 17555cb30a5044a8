import type { Logger } from '@tesselwick/shared/logger.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DraftsSnapshot } from '../../../../src/shared/drafts.ts'
import { createDraftDisk, type DoWork } from '../draft-disk.ts'
import type { DraftPlace } from '../draft-forms.ts'
import type { DraftNotes } from '../draft-notes.ts'
import { createDraftReader } from '../draft-reader.ts'
import { createDraftRecords } from '../draft-records.ts'
import { createPastedData } from '../pasted-data.ts'
import type { Refuge } from './refused-drafts.ts'

export type DraftStoreOptions = {
  /** The workspace's folder. */
  rootDir: string
  /** Used to name a new draft's folder by its date. */
  timeZone: string
  moveToTrash: (path: string) => Promise<void>
  onChange: (snapshot: DraftsSnapshot) => void
  logger: Pick<Logger, 'error'>
  /** Without them, every draft counts as this computer's own. */
  notes?: DraftNotes
  device?: DraftPlace['device']
  /** After this time, a draft that couldn't be written is tried again, even without another change. */
  retryAfterMs?: number
  /** How long a sync service may take to bring the draft file to its other files. Then they are shown without it. */
  loneAfterMs?: number
  /** The same for files that came too late for a message which this computer sent for another device. They become a reply to its chat. */
  lateAfterMs?: number
  /** Does the work on the disk, in the order of the calls. */
  doWork?: DoWork
  refuge?: Refuge
  /** Called with the project of every draft that is written. */
  keepProjectId?: (projectId: string | undefined) => void
}

const RETRY_AFTER_MS = 5000
const LONE_AFTER_MS = 60_000
const LATE_AFTER_MS = 10_000

/** Makes one change to the drafts after the other, because each waits for the disk. */
export type Exclusively = <Answer>(change: () => Promise<Answer>) => Promise<Answer>

export type DraftServices = ReturnType<typeof createDraftServices>

/** What all parts of a draft store use: where the drafts are, what is known of them, and what reads and writes their files. */
export function createDraftServices(options: DraftStoreOptions) {
  const { keepProjectId = () => {}, lateAfterMs = LATE_AFTER_MS, loneAfterMs = LONE_AFTER_MS, retryAfterMs = RETRY_AFTER_MS } = options
  const { device, logger, onChange, rootDir } = options
  const { dataDir, devicesDir } = workspaceLayout(rootDir)
  const disk = createDraftDisk(dataDir, options.doWork)
  const draftPlace: DraftPlace = { root: rootDir, device }
  const isThere = (place: string) => disk.do('isThere', place)
  let changes = 0

  return {
    ...options,
    dataDir,
    devicesDir,
    disk,
    draftPlace,
    isThere,
    keepProjectId,
    lateAfterMs,
    loneAfterMs,
    retryAfterMs,
    /** If the disk was unplugged, drafts are kept, because their files will come back with it. */
    isDiskThere: () => isThere(dataDir).catch(() => false),
    /** Numbers the changes, so that a reading knows which drafts have changed since it began. */
    changes: { last: () => changes, next: () => ++changes },
    pasted: createPastedData(disk),
    reader: createDraftReader(rootDir, disk, (file) => logger.error(`${file} is damaged or no draft`)),
    records: createDraftRecords(onChange),
  }
}
