/*
 * Shows a composer's asks as pills and lets the person reread, reword, remove or locate each one.
 * The asks themselves live in the staged comments; a pill's own state is only whether its popover
 * is open. Edits travel from the popover through `close` to `setInstruction`, and places are shown
 * by handing the ask's id, target and excerpt to `revealComment`.
 */
import { X } from 'lucide-react'
import { useContext, useState } from 'react'
import { nameOf } from '../../../shared/host-path.ts'
import { fileHref } from '../../../shared/screen-routes.ts'
import { cn } from '../../kit/tools/cn.ts'
import { Button } from '../../kit/ui/button.tsx'
import { WindowContext } from '../tabs/context.ts'
import { AskChip, AskDetail, nameOfPlace } from './comment-chip.tsx'
import { AskPopover } from './comment-popover.tsx'
import { isFileUp, revealComment } from './comment-revealers.ts'
import { useIsCommentLost } from './comment-places.ts'
import { numbered, useStagedAskActions, type StagedComment } from './staged-comments.ts'

/** A composer's asks. Each shows the number of its mark. */
export function AskPills({ asks }: { asks: readonly StagedComment[] }) {
  // The file name is added only if the asks span several files. Numbering is grouped by path, so
  // two pills can both show 1 and would otherwise look alike.
  const areNamed = new Set(asks.map(({ path }) => path)).size > 1
  return numbered(asks, ({ path }) => path).map(({ ask, n }) => <AskPill ask={ask} isNamed={areNamed} key={ask.id} n={n} />)
}

type AskPillProps = { ask: StagedComment; n: number; isNamed?: boolean }

/** Clicking it scrolls to the ask's place and opens its text. */
export function AskPill({ ask, isNamed = false, n }: AskPillProps) {
  const { excerpt, id, instruction, path, target } = ask
  const { remove, setInstruction } = useStagedAskActions()
  const openScreen = useContext(WindowContext)?.openScreen
  const isLost = useIsCommentLost(id)
  // Holds the clicked button itself rather than a flag, because the popover is placed against that
  // element. Undefined means closed.
  const [opened, setOpened] = useState<HTMLElement>()
  const name = nameOf(path)
  const place = nameOfPlace(ask)
  // Trimmed for display only. The popover and the comparison in `close` use the untrimmed
  // `instruction`, so opening and closing doesn't count as an edit.
  const said = instruction.trim()
  const showFile = () => {
    // Unlike a click on the pill, this doesn't check `isFileUp`, since it goes on to open the
    // file's screen itself. An ask without an excerpt leaves that key out instead of passing
    // undefined.
    revealComment(path, { id, target, ...(excerpt !== undefined && { excerpt }) })
    openScreen?.(fileHref(path))
  }
  // Serves cancel, leave and submit alike. Called without words, it closes and keeps the stored
  // instruction; an empty string does count as words, so clearing the text is passed on.
  const close = (words?: string) => {
    if (words !== undefined && words !== instruction) setInstruction(id, words)
    setOpened(undefined)
  }
  return (
    <>
      <AskChip
        className={cn('pr-0', isNamed && 'max-w-[min(24rem,100%)]')}
        detail={
          <>
            <AskDetail excerpt={excerpt} instruction={said} name={name} target={target} />
            {isLost && <span className="text-warning-ink">{LOST}</span>}
          </>
        }
        label={
          <button
            aria-expanded={opened !== undefined}
            aria-label={`Comment ${n} on ${name}, ${target}${said && `: ${said}`}${isLost ? `. ${LOST}` : ''}`}
            className="flex min-w-0 items-center gap-1.5 rounded-sm"
            onClick={({ currentTarget }) => {
              // A second click only closes the popover and must return before the reveal, or
              // closing would also move the file's view.
              if (opened) return setOpened(undefined)
              if (isFileUp(path)) revealComment(path, { id, target, ...(excerpt !== undefined && { excerpt }) })
              return setOpened(currentTarget)
            }}
            type="button"
          >
            <span className={cn('truncate text-muted-foreground', said ? 'max-w-44 shrink-0' : 'min-w-0')}>
              {isNamed ? `${name} · ${place}` : place}
            </span>
            {said && <span className="min-w-0 truncate">{said}</span>}
            {isLost && <span className="shrink-0 text-xs text-warning-ink">text gone</span>}
          </button>
        }
        n={n}
      >
        <button
          aria-label={`Remove comment ${n} on ${name}`}
          className="grid h-full w-6 shrink-0 place-items-center rounded-md text-muted-foreground hover:text-foreground"
          onClick={() => remove([id])}
          type="button"
        >
          <X size={12} strokeWidth={2} />
        </button>
      </AskChip>
      {opened && (
        <AskPopover
          actions={
            openScreen && (
              <Button onClick={showFile} size="xs" type="button" variant="ghost">
                Show in file
              </Button>
            )
          }
          instruction={instruction}
          onCancel={close}
          onLeave={close}
          onSubmit={close}
          reference={opened}
          submitLabel="Done"
          target={`${name} · ${target}`}
        />
      )}
    </>
  )
}

const LOST = 'The marked text is no longer in the file.'
