import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { MEMORY_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { applySyncedOps, readSyncedFiles } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { MemoryRecordSchema, type MemoryRecord } from './memory.ts'

// Stores when and in which chat each memory was saved, by the name of its file. The file itself contains only the text.

const placeOf = (memoryDir: string) => ({ devicesDir: workspaceLayout(path.dirname(memoryDir)).devicesDir, domain: MEMORY_DOMAIN })

export async function readMemoryRecords(memoryDir: string): Promise<Map<string, MemoryRecord>> {
  const fold = await readSyncedFiles(placeOf(memoryDir))
  return new Map(
    Array.from(fold.entries()).flatMap(([file, value]) => {
      const record = MemoryRecordSchema.safeParse(value)
      return record.success ? [[file, record.data]] : []
    }),
  )
}

/** Without a record, the memory is deleted. */
type MemoryRecordWrite = { file: string; record?: MemoryRecord; at?: number }

export function writeMemoryRecords(memoryDir: string, writes: readonly MemoryRecordWrite[], device: DeviceId = thisDevice()): void {
  const ops = writes.map(({ at, file, record }) => ({
    key: file,
    ...(at !== undefined && { at }),
    ...(record ? { t: 'set' as const, value: JSON.parse(JSON.stringify(record)) as unknown } : { t: 'del' as const }),
  }))
  if (ops.length) applySyncedOps({ ...placeOf(memoryDir), device, ops })
}
