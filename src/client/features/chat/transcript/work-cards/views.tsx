/*
 * Maps each kind of card face to what is drawn inside the card. The caller looks up a function by
 * the face's view and calls it during its own render, so the elements it returns belong to the
 * caller's tree. The functions call no hooks themselves; views that need hooks return a component
 * that does. The session and load stage come in as a second argument because they aren't part of
 * the face, and only the driven page uses them.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { WorkCardFace } from '@tesselwick/workspace/lib/transcript/work-cards/faces.ts'
import type { LoadStage } from '../../../../../shared/browser/targets.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { ImageWaitBloom } from '../../tool-cards/generated-image/image-wait-bloom.tsx'
import { LoadProgress } from '../../../../common/pages/load-progress.tsx'
import { LivePagePicture } from '../../../../common/pages/pictures/live-page-picture.tsx'
import { useTurnPieces } from '../turn/turn-pieces.ts'
import { LivePage } from './live-page.tsx'
import { PictureRow } from './pictures.tsx'
import { isMarkdown } from '../../../../common/file-visuals/file-kinds.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'

/**
 * Picks the faces with the given view, so each function receives exactly the fields of its own
 * face. A union of views gives a union of faces.
 */
type Face<View extends WorkCardFace['view']> = Extract<WorkCardFace, { view: View }>

/**
 * Both text views return the same component in the same position. When writing ends, React updates
 * the existing element, and the text stays scrolled where it was.
 */
const typed = (isWriting: boolean) =>
  function typedView({ path, words }: Face<'files/words' | 'files/writing'>) {
    return <TypedWords isWriting={isWriting} path={path} words={words} />
  }
/**
 * A single picture is a row with an empty strip, so it shares its elements with the view of
 * several pictures.
 */
const picture = ({ picture: newest }: Face<'files/picture' | 'generated/picture'>) => <PictureRow newest={newest} strip={[]} />

/** The session that is working, and how far its page has loaded. */
export type ViewContext = { sessionId?: SessionId; loadStage?: LoadStage }

/**
 * What a card draws for each face. These are functions rather than components, so that elements shared by two faces stay mounted when the
 * card switches between them.
 */
export const VIEWS: { [View in WorkCardFace['view']]: (face: Face<View>, context: ViewContext) => ReactNode } = {
  'files/none': ({ title }) => (
    <div className="absolute inset-0 grid place-content-center justify-items-center gap-1.5">
      <FileTypeIcon className="size-8" fileName={title} />
      <p className="max-w-[80%] truncate text-sm text-muted-foreground">{title}</p>
    </div>
  ),
  'files/page': ({ isWriting, path, place, source, version }) => (
    <LivePage isWriting={isWriting} path={path} place={place} source={source} version={version} />
  ),
  'files/picture': picture,
  'files/words': typed(false),
  'files/writing': typed(true),
  'generated/generating': () => (
    <span className="absolute inset-0">
      <ImageWaitBloom fallback={<Waiting>Generating the image</Waiting>} />
    </span>
  ),
  'generated/picture': picture,
  'images/opening': () => <Waiting>Opening the image</Waiting>,
  'images/pictures': ({ newest, strip }) => <PictureRow newest={newest} strip={strip} />,
  'page/picture': ({ isGoing }, { loadStage = isGoing ? 'waiting' : 'idle', sessionId }) => (
    <PageView loadStage={loadStage}>{sessionId && <DrivenPagePicture sessionId={sessionId} />}</PageView>
  ),
}

/**
 * A component of its own because it calls a hook. The view functions run after an early return in
 * the card, where a hook would be called in some renders and not in others.
 */
function DrivenPagePicture({ sessionId }: { sessionId: SessionId }) {
  // The surrounding turn can supply its own picture component. The live picture is used if it
  // doesn't.
  const { PagePicture = LivePagePicture } = useTurnPieces()
  return <PagePicture sessionId={sessionId} />
}

/** The background is blank until the page's picture arrives. */
const PageView = ({ children, loadStage }: { children: ReactNode; loadStage: LoadStage }) => (
  <span className="absolute inset-0 overflow-hidden">
    {children}
    <LoadProgress stage={loadStage} />
  </span>
)

function Waiting({ children }: { children: string }) {
  return (
    <p className="absolute inset-0 grid animate-pulse place-items-center text-xs text-muted-foreground motion-reduce:animate-none">
      {children}
    </p>
  )
}

type TypedWordsProps = { isWriting: boolean; path: string; words: string }

/** A file's text while it is being written, scrolled to the newest part. */
function TypedWords({ isWriting, path, words }: TypedWordsProps) {
  const ref = useRef<HTMLDivElement>(null)
  // Runs before the browser paints, so new words never appear for a moment at the old scroll
  // position. Nothing scrolls once writing has ended, and a text that is first drawn complete
  // starts at its top.
  useLayoutEffect(() => {
    if (isWriting && ref.current) ref.current.scrollTop = ref.current.scrollHeight
  }, [isWriting, words])
  // The text sits inside the card's button. Being inert keeps links in the Markdown from taking
  // focus or clicks away from that button.
  return (
    <div className="absolute inset-0 overflow-hidden px-3.5 py-2.5 select-none" data-slot="typed-words" inert ref={ref}>
      {isMarkdown({ filename: path }) ? (
        <SessionMarkdown headings="card" hideImages isStreaming={isWriting} markdown={words} size="xs" />
      ) : (
        <p className="text-xs wrap-anywhere whitespace-pre-wrap">{words}</p>
      )}
    </div>
  )
}
