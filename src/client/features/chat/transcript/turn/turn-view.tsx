/*
 * Draws a turn as up to two neighbouring scroller rows: one for the message that opened it, if
 * there is one, and one for the work and replies after it. The turn's id goes on whichever row
 * comes first, and `data-turn-body` marks the row that ends it. The functions in turn-rows.ts rely
 * on both marks to find a turn and to measure it from its first row to its last.
 */
import { memo } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { DrawnOrPlain } from '../../../../common/base/drawn-or-plain.tsx'
import { MessageScrollerItem } from '../message-scroller/index.ts'
import { BranchedFromLine } from '../notes/branched-from-line.tsx'
import type { InstructionsChange } from '../notes/instructions-changes.ts'
import { InstructionsChangesNote } from '../notes/late-notes.ts'
import { ChatSeparatorRow, type ChatSeparator } from '../notes/separator.tsx'
import { useWorkingFloor } from '../turn-timing/index.ts'
import { OpenerView } from './opener-view.tsx'
import { RepliedFileVersions } from './replied-file-versions.tsx'
import { TurnBody, type TurnBodyProps } from './turn-body.tsx'

type TurnViewProps = TurnBodyProps & {
  /** The changes to the agent's instructions that the opening message reported. */
  changes?: readonly InstructionsChange[]
  /**
   * Drawn inside the opener's row, as `changes` is, so a turn without an opener shows neither.
   */
  separator?: ChatSeparator
}

/** One turn: the message that began it, and what followed. It re-renders only when the turn itself has changed. */
export const TurnView = memo(function TurnView({ changes, separator, ...body }: TurnViewProps) {
  const { carriesOn, chatId, turn } = body
  const { opener } = turn
  // Its ref goes on the body's row, the one row that is there with or without an opener.
  const floor = useWorkingFloor(turn.phase === 'working')
  // A fragment keeps both rows direct children of the scroller's content. `measureTurns` walks
  // those children, and `hasOpenFold` expects the body right after the row with the id.
  return (
    <>
      {opener && (
        <MessageScrollerItem
          className="not-first:mt-6.5"
          data-transcript-row={`message:${turn.id}`}
          messageId={opener.message.id}
          scrollAnchor
        >
          {separator && <ChatSeparatorRow {...separator} />}
          <DrawnOrPlain text={() => opener.text?.text ?? ''} version={opener}>
            <OpenerView chatId={chatId} opener={opener} />
          </DrawnOrPlain>
          {changes && <InstructionsChangesNote changes={changes} />}
        </MessageScrollerItem>
      )}
      <MessageScrollerItem
        className={cn('group/turn @container min-w-0', carriesOn && '-mt-2', turn.branchedFrom && !opener && 'not-first:mt-6.5')}
        data-turn-body=""
        messageId={opener ? undefined : turn.id}
        ref={floor}
      >
        {turn.branchedFrom && <BranchedFromLine part={turn.branchedFrom} />}
        <RepliedFileVersions replies={turn.replies}>
          <TurnBody {...body} />
        </RepliedFileVersions>
      </MessageScrollerItem>
    </>
  )
})
