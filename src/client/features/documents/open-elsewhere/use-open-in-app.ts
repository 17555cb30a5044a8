import { useFileOpenTarget } from '../../../common/files/open/file-open-target.ts'
import { useDefaultBrowser } from '../../../common/base/use-default-browser.ts'
import { useOpenExternalLink, useOpenFile, useOpenFileWith } from '../../../common/files/open/open-outside.ts'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'

/** What another program should open. `reveal` is the path to show in the file manager instead, such as the selected row of a folder. */
export type OutsideTarget = { hostPath: string; reveal?: string } | { url: string }

/** How to open something outside of the app. */
type WayOut = {
  /** Null if the system can't name the program. It can still be opened. */
  appName: string | null
  iconUrl: string | null
  isPending: boolean
  label: string
  open: () => void
}

export function useOpenInApp(target: OutsideTarget | undefined): WayOut {
  const file = target && 'hostPath' in target ? target : undefined
  const url = target && 'url' in target ? target.url : undefined
  const program = useFileOpenTarget(file)
  const browser = useDefaultBrowser(url !== undefined)
  const isPage = url !== undefined
  const [openExternalLink, openFile, openFileWith] = [useOpenExternalLink(), useOpenFile(), useOpenFileWith()]
  const appName = (isPage ? browser.data?.appName : program.appName) ?? null
  const iconUrl = isPage ? browser.data?.iconUrl : program.iconUrl
  return {
    appName,
    iconUrl: (appName !== null && iconUrl) || null,
    isPending: isPage ? browser.isPending : program.isPending,
    label: appName === null ? (isPage ? 'Open in browser' : 'Open in default app') : `Open in ${appName}`,
    open() {
      if (url !== undefined) openExternalLink(url)
      else if (file?.reveal !== undefined) showInFileManager(file.reveal)
      else if (file && program.launchAppPath) openFileWith(file, program.launchAppPath)
      else if (file) openFile(file)
    },
  }
}
