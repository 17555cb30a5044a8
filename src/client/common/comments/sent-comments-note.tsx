import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { fileHref } from '../../../shared/screen-routes.ts'
import { useOpenGestures } from '../../kit/tools/open-gestures.ts'
import { AskChip, AskDetail, nameOfPlace } from './comment-chip.tsx'
import { revealComment } from './comment-revealers.ts'
import { numbered } from './staged-comments.ts'

type SentAsk = DataParts['asks']['asks'][number]

/** The asks that were sent with a message, shown below its text. */
export function SentAsksNote({ data: { asks } }: { data: DataParts['asks'] }) {
  const areNamed = new Set(asks.map(({ file }) => file.path)).size > 1
  return (
    <div className="flex w-full flex-wrap justify-end gap-1.5" data-slot="sent-asks">
      {numbered(asks, ({ file }) => file.path).map(({ ask, n }, index) => (
        <SentAskChip ask={ask} isNamed={areNamed} key={index} n={n} />
      ))}
    </div>
  )
}

/** Clicking it opens the ask's place. */
function SentAskChip({ ask, isNamed, n }: { ask: SentAsk; isNamed: boolean; n: number }) {
  const { excerpt, file, hasChanged, instruction, target } = ask
  // The person's own file, which may be closed to the chat.
  const { onClick, ...gestures } = useOpenGestures({ kind: 'screen', href: fileHref(file.path) })
  const place = nameOfPlace(ask)
  return (
    <AskChip
      // Unlike a pill, it is all that the message says, so the question is shown in full.
      className="h-auto min-h-7 max-w-full items-baseline py-1.25"
      detail={
        <>
          <AskDetail excerpt={excerpt} instruction={instruction} name={file.name} target={target} />
          {hasChanged && <span className="text-warning-ink">The text had changed by the time this was sent.</span>}
        </>
      }
      label={
        <button
          className="min-w-0 rounded-sm text-left wrap-anywhere whitespace-pre-wrap hover:underline"
          onClick={(event) => {
            revealComment(file.path, { target, ...(excerpt !== undefined && { excerpt }) })
            onClick(event)
          }}
          type="button"
          {...gestures}
        >
          <span className={instruction && 'text-muted-foreground'}>{isNamed ? `${file.name} · ${place}` : place}</span>
          {instruction && ` ${instruction}`}
        </button>
      }
      n={n}
    />
  )
}
