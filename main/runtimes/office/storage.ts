import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { folderSize } from '../../files/folder-size.ts'
import { withMachineLock } from '../machine-lock.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { isVersionFolder } from '../releases/release.ts'
import { INSTALL_RECORD, lockFile, officeRoot } from './release.ts'

type OfficeStorage = { bytes: number; path: string; version: string }

const entriesOf = (folder: string) => readdir(folder).catch(() => [])

/** The disk space used by the downloaded LibreOffice; undefined if there is none. */
export async function officeStorage(): Promise<OfficeStorage | undefined> {
  const version = (await entriesOf(officeRoot())).filter(isVersionFolder).toSorted().at(-1)
  if (version === undefined) return undefined
  return { bytes: (await folderSize(officeRoot()))?.bytes ?? 0, path: officeRoot(), version }
}

/** Removes the downloaded LibreOffice. The next office command downloads it again. Refuses while an install is running. */
export async function removeOffice(): Promise<{ reason: 'installing' } | undefined> {
  const lock = lockFile()
  const isRemoved = await withMachineLock(lock, async () => {
    const entries = await entriesOf(officeRoot())
    // Remove the records first. If the rest can't be removed, or the app ends meanwhile, nobody takes the remains for an install.
    for (const name of entries.filter(isVersionFolder)) await rm(path.join(officeRoot(), name, INSTALL_RECORD), { force: true })
    // Keep the lock file: whoever waits for the lock must wait for the same file.
    for (const name of entries)
      if (name !== path.basename(lock)) await rm(path.join(officeRoot(), name), { recursive: true, force: true, maxRetries: 3 })
    const { bin } = runtimeLayout(getWorkspaceConfig().runtimeDir)
    for (const name of ['soffice', 'soffice.cmd']) await rm(path.join(bin, name), { force: true })
    return true
  })
  return isRemoved ? undefined : { reason: 'installing' }
}
