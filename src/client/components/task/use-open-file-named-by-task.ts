import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useCallback } from 'react'
import { hostPathOf } from '../../hooks/open-files/host-path.ts'
import { toast } from '../ui/toast/index.ts'
import { useWindow } from '../window/context.ts'
import type { OpenOptions } from '../window/placement.ts'

/** Opens what a task named by the path at which the task itself reaches it. A path that ends in a slash is a folder's. */
export function useOpenFileNamedByTask(chatId: ChatId): (path: string, options?: OpenOptions) => void {
  const { openPath } = useWindow()
  return useCallback(
    (path, options) => {
      const end = path.length > 1 && path.endsWith('/') ? '/' : ''
      const open = async () => {
        const hostPath = await hostPathOf(path.slice(0, path.length - end.length), chatId).catch(() => null)
        if (hostPath === null) toast(`Nothing at “${path}”`, { description: 'The task can’t reach this path.' })
        else openPath(hostPath + end, options)
      }
      void open()
    },
    [chatId, openPath],
  )
}
