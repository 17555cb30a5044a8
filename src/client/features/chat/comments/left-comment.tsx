import { useState } from 'react'
import { useBegunComments, type BegunComment } from '../../../common/comments/begun-comments.ts'
import { nameOfPlace } from '../../../common/comments/comment-chip.tsx'
import { AskPopover } from '../../../common/comments/comment-popover.tsx'
import { useStageAsk } from '../../../common/comments/staged-comments.ts'
import { Button } from '../../../kit/ui/button.tsx'

/** A comment whose card was left before it was added. Clicking it opens the card again. */
export function LeftComment({ comment }: { comment: BegunComment }) {
  const { at: _begunAt, id, ...words } = comment
  const begun = useBegunComments()
  const stage = useStageAsk()
  const [opened, setOpened] = useState<HTMLElement>()
  const close = () => setOpened(undefined)
  return (
    <>
      <Button
        aria-expanded={opened !== undefined}
        className="h-7 max-w-72 rounded-md font-normal"
        onClick={({ currentTarget }) => setOpened(opened ? undefined : currentTarget)}
        size="sm"
        title={`${nameOfPlace(comment)}\n${comment.instruction}`}
        variant="outline"
      >
        <span className="shrink-0 text-muted-foreground">Unfinished</span>
        <span className="min-w-0 truncate">{comment.instruction.trim()}</span>
      </Button>
      {opened && (
        <AskPopover
          instruction={comment.instruction}
          onCancel={() => {
            close()
            begun.drop(id)
          }}
          onLeave={close}
          onSubmit={(instruction) => {
            stage({ ...words, instruction })
            begun.drop(id)
          }}
          onWrite={(instruction) => instruction.trim() && begun.keep({ ...words, id, instruction })}
          reference={opened}
          target={comment.target}
        />
      )}
    </>
  )
}
