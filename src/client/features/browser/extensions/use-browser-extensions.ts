import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ListedExtension } from '../../../../shared/browser/extensions.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

const NONE: readonly ListedExtension[] = []
/** Sorts extensions by name. The browser lists the most recently loaded one last, so turning one off and on would reorder them. */
const byName = (extensions: readonly ListedExtension[]) =>
  extensions.toSorted((one, other) => one.name.localeCompare(other.name) || one.id.localeCompare(other.id))

/** The extensions of the built-in browser. Empty until they have loaded. */
export function useBrowserExtensions(): readonly ListedExtension[] {
  const { data: extensions = NONE } = useQuery({ ...liveOptions(rpcClient.browserExtensions.live.list)(), select: byName })
  const hasApp = extensions.some(({ desktopApp }) => desktopApp)
  const { data: focus } = useQuery({ ...liveOptions(rpcClient.utils.events.windowFocusChanged)(), enabled: hasApp })
  // Check again when the window gets the focus: the person may just have accepted this browser in an extension's app. If the check fails,
  // the list stays as it is.
  useEffect(() => {
    if (hasApp) rpcClient.browserExtensions.recheck.call({}).catch(() => {})
  }, [focus, hasApp])
  return extensions
}
