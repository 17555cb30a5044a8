import { applySyncedOps, foldSyncedFiles, readSyncedFiles } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import type { SyncedFold } from '@tesselwick/workspace/lib/synced/synced-fold.ts'
import { withChangedFields } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import { PROJECTS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { utcStamp } from '../../draft-files/utc-stamp.ts'
import { ProjectRecordSchema, type Project, type ProjectRecord } from './project.ts'

// The workspace's store of projects: one record per project. Each computer writes to a file of its own.

const placeOf = (rootDir: string) => ({ devicesDir: workspaceLayout(rootDir).devicesDir, domain: PROJECTS_DOMAIN })

/** All projects' records, by id. Invalid ones are skipped. */
export const readProjectRecords = async (rootDir: string): Promise<Map<string, ProjectRecord>> =>
  recordsIn(await readSyncedFiles(placeOf(rootDir)))

/** Like `readProjectRecords`, but synchronous. */
export const readProjectRecordsNow = (rootDir: string): Map<string, ProjectRecord> => recordsIn(foldSyncedFiles(placeOf(rootDir)))

function recordsIn(fold: SyncedFold): Map<string, ProjectRecord> {
  return new Map(
    Array.from(fold.entries()).flatMap(([id, value]) => {
      const record = ProjectRecordSchema.safeParse(value)
      return record.success ? [[id, record.data]] : []
    }),
  )
}

type Entry = {
  id: string
  record: ProjectRecord
  /** The time at which the record counts as written, in milliseconds. It is ignored if the existing record is newer. */
  at?: number
}

export function writeProjectRecords(rootDir: string, device: DeviceId, entries: readonly Entry[]): void {
  if (!entries.length) return
  const known = foldSyncedFiles(placeOf(rootDir)).entries()
  const ops = entries.map(({ at, id, record }) => {
    const value = Object.fromEntries(Object.entries(ProjectRecordSchema.parse(record)).filter(([, field]) => field !== undefined))
    const op = { t: 'set' as const, key: id, value }
    return at === undefined ? withChangedFields(op, known.get(id)) : { ...op, at }
  })
  applySyncedOps({ ...placeOf(rootDir), device, ops })
}

export const projectRecord = ({ about, color, created, emoji, icon, legacyId, retired }: Omit<Project, 'id' | 'name'>): ProjectRecord => ({
  about: about || undefined,
  color: color || undefined,
  created: utcStamp(created),
  emoji: emoji || undefined,
  icon: icon || undefined,
  legacyId: legacyId || undefined,
  retired: retired || undefined,
})
