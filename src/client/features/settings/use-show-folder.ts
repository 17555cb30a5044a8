import { useSetAtom } from 'jotai'
import { settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { showInFolderLabel, useOpenInFiles } from '../../common/files/trail/show-in-folder.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** Shows a folder in this window's Files or else in the file manager, with the matching label. Files replaces Settings. */
export function useShowFolder(): { label: string; show: (folder: string) => void } {
  const openInFiles = useOpenInFiles()
  const setSettings = useSetAtom(settingsModalAtom)
  const show = (folder: string) => {
    if (openInFiles) {
      setSettings(null)
      openInFiles(folder)
      return
    }
    rpcClient.utils.showFileInFolder
      .call({ filepath: folder })
      .catch((cause: unknown) => toast.error('Couldn’t show the folder', { cause, description: 'It may have been moved or deleted.' }))
  }
  return { label: showInFolderLabel('folder', openInFiles !== undefined), show }
}
