/*
 * Chooses the card to show under an activity row and wraps it in a button that opens what it
 * shows. The row gives a card, the card together with host paths and the driven page gives a face,
 * and the face decides both the drawing and the target to open. While the row is live its newest
 * card is shown, and afterwards a remembered card fills the space until the fold has closed.
 */
import { useMemo, useState, type CSSProperties, type ReactNode } from 'react'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { cardsOf } from '@tesselwick/workspace/lib/transcript/work-cards/cards.ts'
import { workCardFace, workCardPaths, type WorkCardFace } from '@tesselwick/workspace/lib/transcript/work-cards/faces.ts'
import { useTranscriptHostPaths } from '../../../../common/files/use-host-paths.ts'
import { useOpenGestures, type OpenTarget } from '../../../../kit/tools/open-gestures.ts'
import { useDrivenPage } from '../../../../common/pages/agent-in-page/driven-page.ts'
import { Fold } from '../turn/fold.tsx'
import { useWasLive } from '../turn/use-was-live.ts'
import { VIEWS, type ViewContext } from './views.tsx'

type WorkCardsProps = { chatId?: string; isLive: boolean; row: ActivityRow }

/** In pixels. Pages are laid out wider and scaled down. */
const CARD_WIDTH = 304
/**
 * Has to equal the width at which the page frames are laid out. The scale is 304 / 1024, about
 * 0.297, so a frame 614 pixels high is drawn about 182 high.
 */
const PAGE_WIDTH = 1024

/** A small view of what the agent is making or looking at, shown under its row while the work lasts. */
export function WorkCards({ chatId, isLive, row }: WorkCardsProps) {
  // The memo returns the same card object for the same row, which the identity check below needs
  // to come to rest.
  const card = useMemo(() => cardsOf(row).at(-1), [row])
  // Keep the last card, which is still drawn while it folds away.
  const [last, setLast] = useState(card)
  // Setting state during render makes React render again at once. The second pass finds the two
  // equal and stops.
  if (isLive && card && card !== last) setLast(card)
  const isFolding = useWasLive(isLive)
  // Without a card the hooks below still run, with an empty list or undefined, because their order
  // must not change between renders.
  const shown = isLive ? card : isFolding ? last : undefined
  const places = useTranscriptHostPaths(shown ? workCardPaths(shown) : [], chatId)
  const sessionId = shown?.steps[0]?.metadata.sessionId
  const drivenPage = useDrivenPage(shown?.kind === 'page' ? sessionId : undefined)
  const face = shown && workCardFace(shown, { places, ...(drivenPage && { drivenPage }) })
  if (!face) return null
  return (
    <Fold arrives isClosed={!isLive}>
      <WorkCardFrame chatId={chatId} face={face}>
        {drawn(face, { ...(sessionId && { sessionId }), ...(drivenPage?.loadStage && { loadStage: drivenPage.loadStage }) })}
      </WorkCardFrame>
    </Fold>
  )
}

/**
 * The cast is needed because TypeScript can't tell that the function found by a face's view
 * accepts that same face. The lookup by its own view ensures it.
 */
const drawn = (face: WorkCardFace, context: ViewContext) =>
  (VIEWS[face.view] as (given: WorkCardFace, within: ViewContext) => ReactNode)(face, context)

function WorkCardFrame({ chatId, children, face }: { chatId?: string; children: ReactNode; face: WorkCardFace }) {
  // The hook needs a target in every render. The empty path is a placeholder for faces that have
  // none, whose button is disabled.
  const gestures = useOpenGestures(targetOf(face, chatId) ?? { kind: 'path', path: '' })
  // Some faces have no such field, so it is read as optional.
  const { meta } = face as { meta?: string }
  const isOpenable = targetOf(face, chatId) !== undefined
  return (
    <button
      aria-label={isOpenable ? `Open ${face.title}` : face.title}
      className="mt-1.5 mb-2 ml-7 block overflow-hidden rounded-xl bg-card text-left shadow-sm outline-none focus-visible:ring-2 focus-visible:ring-ring"
      data-slot="work-card"
      data-view={face.view}
      disabled={!isOpenable}
      style={{ '--page-scale': CARD_WIDTH / PAGE_WIDTH, width: CARD_WIDTH } as CSSProperties}
      type="button"
      {...gestures}
    >
      <span className="relative block h-44 bg-muted/40">{children}</span>
      <span className="flex items-baseline gap-2 border-t border-border px-3 py-1.5 text-xs">
        <span className="truncate font-medium">{face.title}</span>
        {meta && <span className="ml-auto shrink-0 text-muted-foreground">{meta}</span>}
      </span>
    </button>
  )
}

/**
 * Returns undefined for a face that can't be opened. A page prefers its location on disk to the
 * path that was requested.
 */
function targetOf(face: WorkCardFace, chatId: string | undefined): OpenTarget | undefined {
  const of = (path: string): OpenTarget => ({ kind: 'path', path, ...(chatId !== undefined && { chatId }) })
  switch (face.view) {
    case 'files/page':
      return of(face.place ?? face.path)
    case 'files/words':
      return of(face.path)
    case 'files/picture':
    case 'generated/picture':
      return of(face.picture.place)
    case 'images/pictures':
      return of(face.newest.place)
    case 'page/picture': {
      // A page loaded from a file URL opens as that file. Other addresses open as pages.
      const file = hostPathOfFileUrl(face.url ?? '')
      if (file !== undefined) return of(file)
      return face.url === undefined ? undefined : { kind: 'page', url: face.url }
    }
    // Covers files without a preview, files still being written as text, and images that are being
    // generated or opened.
    default:
      return undefined
  }
}
