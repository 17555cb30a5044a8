import { rpcClient } from '../../../rpc/client.ts'
import { Button } from '../../ui/button.tsx'

/** Stands under the top of iCloud Drive while macOS keeps the app from what other apps have there. macOS never asks twice. */
export const ICloudAccessBanner = () => (
  <div className="flex flex-none flex-wrap items-center justify-end gap-x-3 gap-y-2 border-b border-border px-3 py-2 text-sm">
    <p className="min-w-0 flex-[1_1_16rem] text-pretty text-soft-foreground">
      Some folders in iCloud Drive need your permission before Tesselwick can show them. You can turn on iCloud Drive for Tesselwick in
      System Settings.
    </p>
    <Button onClick={() => void rpcClient.features.openPrivacySettings.call({ pane: 'FilesAndFolders' })} size="xs" variant="outline">
      Open System Settings
    </Button>
  </div>
)
