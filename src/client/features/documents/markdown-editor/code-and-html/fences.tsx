import { useEffect, useState, useSyncExternalStore, type MouseEvent } from 'react'
import { createPortal } from 'react-dom'
import { Code } from 'lucide-react'
import { parseMessage } from '@tesselwick/shared/reply-fences/message.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { api } from '../../../../common/base/bridge-api.ts'
import { MarkdownCodeBlock } from '../../../../common/code-blocks/markdown-code-block.tsx'
import { ErrorBoundary } from '../../../../kit/ui/error-boundary.tsx'
import { AgentFilesBlock } from '../../cards/index.ts'
import { MarkdownChatContext } from '../../../../common/markdown/contexts.ts'
import { MermaidDiagram } from '../../../../common/markdown/mermaid/mermaid-diagram.tsx'
import { MessageCard } from '../../../../common/markdown/message-card/message-card.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import type { DocumentPartProps } from '../editor-part.ts'
import { editFenceSource } from './edit-source.ts'
import { fencesOf, type FenceRecord } from './fence-records.ts'

const CHAT = api ? { chatId: WINDOW_ID } : {}

type FenceViewProps = { content: string; language: string; onEditSource: (event: MouseEvent<HTMLButtonElement>) => void }

function FenceView({ content, language, onEditSource }: FenceViewProps) {
  return (
    <MarkdownChatContext value={CHAT}>
      <div className="group/fence relative text-left">
        <ErrorBoundary fallback={() => <MarkdownCodeBlock code={content} language={language} />} version={content}>
          {language === 'message' ? (
            <MessageCard message={parseMessage(content)} />
          ) : language === 'files' ? (
            <AgentFilesBlock content={content} />
          ) : (
            <MermaidDiagram code={content} language={language} />
          )}
        </ErrorBoundary>
        <Button
          className="absolute top-2 right-2 z-1 bg-card opacity-0 shadow-xs group-hover/fence:opacity-100 focus-visible:opacity-100"
          onClick={onEditSource}
          size="xs"
          type="button"
          variant="ghost"
        >
          <Code absoluteStrokeWidth size={14} strokeWidth={1.5} />
          Edit source
        </Button>
      </div>
    </MarkdownChatContext>
  )
}

/**
 * The placeholder of a fence on the page. The card stays mounted while its block exists, so that typing in the source doesn't render all of
 * it again.
 */
type Placed = { holder: HTMLElement; id: number; key: string }

const holders = new WeakMap<Element, { holder: HTMLElement; key: string }>()
let lastKey = 0

/** Renders the cards of the document's fences into their placeholders. */
export function Fences({ host: { root }, session }: DocumentPartProps) {
  const fences = fencesOf(root)
  const records = useSyncExternalStore(fences.subscribe, fences.records)
  const [placed, setPlaced] = useState<ReadonlyMap<number, Placed>>(new Map())

  useEffect(() => {
    let frame = 0
    const scan = () => {
      frame = 0
      const found = new Map(
        Array.from(root.querySelectorAll<HTMLElement>('.md-fence[data-fence-id]'), placeOf).map((each) => [each.id, each]),
      )
      fences.prune((id) => found.has(id))
      setPlaced((before) =>
        before.size === found.size && Array.from(found).every(([id, { holder }]) => before.get(id)?.holder === holder) ? before : found,
      )
    }
    const ask = () => {
      if (fences.records().length) frame ||= requestAnimationFrame(scan)
    }
    const observer = new MutationObserver(ask)
    observer.observe(root, { childList: true, subtree: true })
    const stop = fences.subscribe(ask)
    ask()
    return () => {
      stop()
      observer.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [fences, root])

  return records.map((record) => {
    const place = placed.get(record.id)
    return place && createPortal(<DrawnFence holder={place.holder} record={record} session={session} />, place.holder, place.key)
  })
}

type DrawnFenceProps = { holder: HTMLElement; record: FenceRecord; session: DocumentPartProps['session'] }

const DrawnFence = ({ holder, record, session }: DrawnFenceProps) => (
  <FenceView
    content={record.content}
    language={record.language}
    onEditSource={({ currentTarget }) => editFenceSource(session, record, holder, currentTarget)}
  />
)

function placeOf(element: HTMLElement): Placed {
  const block = element.closest('.milkdown-code-block') ?? element
  let known = holders.get(block)
  if (!known) {
    known = { holder: document.createElement('div'), key: `fence-${++lastKey}` }
    holders.set(block, known)
  }
  if (known.holder.parentElement !== element) element.append(known.holder)
  return { ...known, id: Number(element.dataset.fenceId) }
}
