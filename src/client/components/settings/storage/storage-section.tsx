/*
 * Stacks the parts of the storage page in a fixed order; the workspaces are drawn only in
 * developer mode, and the download and unreadable folders may draw nothing.
 */
import { useDeveloperMode } from '../../../hooks/use-developer-mode.ts'
import { OfficeDownload } from './office-download.tsx'
import { StorageWorkspaces } from './storage-workspaces.tsx'
import { TesselwickFolder } from './tesselwick-folder.tsx'
import { UnrecognizedFolders } from './unrecognized-folders.tsx'

/** Where the person's chats and files are kept. */
export function StorageSection() {
  const isDeveloperMode = useDeveloperMode()
  return (
    <>
      <TesselwickFolder />
      {isDeveloperMode && <StorageWorkspaces />}
      <OfficeDownload />
      <UnrecognizedFolders />
    </>
  )
}
