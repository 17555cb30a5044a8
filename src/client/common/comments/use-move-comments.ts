import { useContext, useMemo } from 'react'
import { chatOfGroup, draftGroupOf, draftOfGroup } from '../../../shared/tab-groups.ts'
import { WindowContext } from '../tabs/context.ts'
import { useGroupTab } from '../tabs/group-tab.ts'
import { focusComposerAtEnd } from './focus-composer.ts'
import { useStagedAskActions, type CommentDestination } from './staged-comments.ts'

/** The composer of the chat or draft that the caller's file is open beside. */
function useComposerBeside(): CommentDestination | undefined {
  const group = useGroupTab()?.group
  return useMemo(() => {
    if (group === undefined) return undefined
    const [chatId, draftId] = [chatOfGroup(group), draftOfGroup(group)]
    if (chatId !== undefined) return { kind: 'chat', chatId }
    return draftId === undefined ? undefined : { kind: 'draft', draftId }
  }, [group])
}

/** The interface calls asks comments. */
export const commentCount = (count: number): string => (count === 1 ? '1 comment' : `${count} comments`)

/** Moves asks from beside their file into the nearest composer: that of the chat beside the file, or of a new chat. */
export function useMoveAsks(): { canMove: boolean; label: (count: number) => string; move: (ids: readonly string[]) => void } {
  const beside = useComposerBeside()
  const moveToDraft = useContext(WindowContext)?.moveAsksToDraft
  const { moveTo } = useStagedAskActions()
  return useMemo(
    () => ({
      canMove: beside !== undefined || moveToDraft !== undefined,
      label: (count) => `Add ${commentCount(count)} to ${beside?.kind === 'chat' ? 'chat' : 'new chat'}`,
      move(ids) {
        if (!beside) return moveToDraft?.(ids)
        moveTo(ids, beside)
        focusComposerAtEnd(beside.kind === 'chat' ? beside.chatId : draftGroupOf(beside.draftId))
      },
    }),
    [beside, moveTo, moveToDraft],
  )
}
