import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readStamp } from '../../../draft-files/utc-stamp.ts'

/** A folder that the person attached to a task or a project of version 1. */
export type AttachedFolder = { path: string; attachedAt: Date }

/** Returns the attached folders in some settings. For a folder without a time, `otherwise` is used. */
export function attachedFolders(folders: unknown, otherwise: Date): AttachedFolder[] {
  if (!isRecord(folders)) return []
  return Object.values(folders).flatMap((folder) =>
    isRecord(folder) && typeof folder.path === 'string'
      ? [{ path: folder.path, attachedAt: timeOf(folder.createdAt) ?? readStamp(folder.createdAt) ?? otherwise }]
      : [],
  )
}

function timeOf(value: unknown): Date | undefined {
  const moment = typeof value === 'number' ? new Date(value) : undefined
  return moment && !Number.isNaN(moment.getTime()) ? moment : undefined
}

/** Returns the folders that a chat made from a task may use. */
export const chatGrantsOf = (folders: unknown, createdAt: Date): { grantedAt: string; path: string; source: 'attached' }[] =>
  attachedFolders(folders, createdAt).map(({ attachedAt, path }) => ({ grantedAt: attachedAt.toISOString(), path, source: 'attached' }))
