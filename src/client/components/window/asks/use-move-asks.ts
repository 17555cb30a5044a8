import { useContext, useMemo } from 'react'
import { chatOfGroup } from '../../../../shared/tab-groups.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WindowContext } from '../context.ts'
import { useGroupTab } from '../tab-content/group-tab.ts'
import { focusComposerAtEnd } from './focus-composer.ts'
import { useStagedAskActions } from './staged-asks.ts'

/** The chat whose tab shows the caller's file. */
function useChatBeside(): ChatId | undefined {
  const group = useGroupTab()?.group
  return group === undefined ? undefined : chatOfGroup(group)
}

/** The person knows asks as comments. */
export const commentCount = (count: number): string => (count === 1 ? '1 comment' : `${count} comments`)

/** Takes asks from beside their file into the composer that is nearest: the chat's beside it, or that of a new chat. */
export function useMoveAsks(): { canMove: boolean; label: (count: number) => string; move: (ids: readonly string[]) => void } {
  const chatId = useChatBeside()
  const moveToDraft = useContext(WindowContext)?.moveAsksToDraft
  const { moveTo } = useStagedAskActions()
  return useMemo(
    () => ({
      canMove: chatId !== undefined || moveToDraft !== undefined,
      label: (count) => `Add ${commentCount(count)} to ${chatId === undefined ? 'new chat' : 'chat'}`,
      move(ids) {
        if (chatId === undefined) return moveToDraft?.(ids)
        moveTo(ids, { kind: 'chat', chatId })
        focusComposerAtEnd()
      },
    }),
    [chatId, moveTo, moveToDraft],
  )
}
