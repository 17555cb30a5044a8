import { foldSyncedFiles, applySyncedOps } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { PROJECTS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { utcStamp } from '../draft-files/utc-stamp.ts'
import { ProjectRecordSchema, type Project, type ProjectRecord } from './project.ts'

// The workspace's projects store: a record for each project, written by every computer into a file of its own.

const placeOf = (rootDir: string) => ({ devicesDir: workspaceLayout(rootDir).devicesDir, domain: PROJECTS_DOMAIN })

/** Every project's record, by its id. What is no record is passed over. */
export function readProjectRecords(rootDir: string): Map<string, ProjectRecord> {
  const entries = foldSyncedFiles(placeOf(rootDir)).entries()
  return new Map(
    Array.from(entries).flatMap(([id, value]) => {
      const record = ProjectRecordSchema.safeParse(value)
      return record.success ? [[id, record.data]] : []
    }),
  )
}

type Entry = {
  id: string
  record: ProjectRecord
  /** In milliseconds: when it counts as written. One that is older than what stands is not written. */
  at?: number
}

export function writeProjectRecords(rootDir: string, device: DeviceId, entries: readonly Entry[]): void {
  const ops = entries.map(({ at, id, record }) => {
    const value = Object.fromEntries(Object.entries(ProjectRecordSchema.parse(record)).filter(([, field]) => field !== undefined))
    return { t: 'set' as const, key: id, value, ...(at !== undefined && { at }) }
  })
  if (ops.length) applySyncedOps({ ...placeOf(rootDir), device, ops })
}

export function forgetProjectRecord(rootDir: string, device: DeviceId, id: string): void {
  applySyncedOps({ ...placeOf(rootDir), device, ops: [{ t: 'del', key: id }] })
}

export const recordOf = ({ about, color, created, emoji, icon, legacyId, retired }: Omit<Project, 'id' | 'name'>): ProjectRecord => ({
  about: about || undefined,
  color: color || undefined,
  created: utcStamp(created),
  emoji: emoji || undefined,
  icon: icon || undefined,
  legacyId: legacyId || undefined,
  retired: retired || undefined,
})
