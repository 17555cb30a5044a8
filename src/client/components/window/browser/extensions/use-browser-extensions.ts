import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ListedExtension } from '../../../../../shared/browser/extensions.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'

const NONE: readonly ListedExtension[] = []
/** The browser has the one that was loaded last at the end: rows and buttons would move as one is turned off and on. */
const byName = (extensions: readonly ListedExtension[]) =>
  extensions.toSorted((one, other) => one.name.localeCompare(other.name) || one.id.localeCompare(other.id))

/** The extensions of the built-in browser; none until they are known. */
export function useBrowserExtensions(): readonly ListedExtension[] {
  const { data: extensions = NONE } = useQuery({ ...liveOptions(rpcClient.browserExtensions.live.list)(), select: byName })
  const hasApp = extensions.some(({ desktopApp }) => desktopApp)
  const { data: focus } = useQuery({ ...liveOptions(rpcClient.utils.events.windowFocusChanged)(), enabled: hasApp })
  // The person may come back from allowing this browser in an extension's own app. The list stays as it was where that can't be told.
  useEffect(() => {
    if (hasApp) rpcClient.browserExtensions.recheck.call({}).catch(() => {})
  }, [focus, hasApp])
  return extensions
}
