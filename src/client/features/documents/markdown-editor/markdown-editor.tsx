import { isDefinedError } from '@orpc/client'
import { isMessageDocument } from '@tesselwick/shared/reply-fences/message.ts'
import { useState, type ReactNode } from 'react'
import { useFirstText } from '../../../common/files/live/use-first-text.ts'
import { CodeFileEditor } from '../code-editor/code-file-editor.tsx'
import { UnreadText } from '../code-editor/unread-text.tsx'
import { ReadOnlyNote, readOnlyNoteOf, UNSAVEABLE_TEXT_NOTE } from '../viewers/states/editor-notes.tsx'
import { FileLoading } from '../../../common/pictures/file-loading.tsx'
import { useReadAgain, type ReadAgain } from '../viewers/states/use-read-again.ts'
import { useMarkUpdated } from '../viewers/states/use-updated-note.ts'
import { MarkdownDocument } from '../../../common/markdown/document/markdown-document.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { LiveDocument } from './live-document.tsx'

/** Longer texts are edited as plain text, which is faster. */
const MAX_LIVE_CHARS = 500_000

/** Quotes and lists nested deeper than anybody writes them. Rendering them would freeze the page. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-+*](?=[ \t])|\d{1,9}[.)](?=[ \t]))){100}/m

type MarkdownEditorProps = {
  filename: string
  hostPath: string
  /** The read-only document, for a file that can't be saved or is too large to open whole. */
  readOnlyView: ReactNode
}

/** An editor for a Markdown file. Callers must key it by the file. */
export function MarkdownEditor({ filename, hostPath, readOnlyView }: MarkdownEditorProps) {
  const { data, error, isFetchedAfterMount, refetch } = useFirstText(hostPath)
  /** The content of a file that turned out not to be editable. */
  const [unsaveable, setUnsaveable] = useState<unknown>()
  const [unopened, setUnopened] = useState<unknown>()
  const [isWritingMessage, setWritingMessage] = useState(false)
  const markUpdated = useMarkUpdated()
  if (!isFetchedAfterMount) return <FileLoading />
  if (isDefinedError(error) && error.code === 'TOO_LARGE') return readOnlyView
  if (!data) return <UnreadText error={error} hostPath={hostPath} readAgain={refetch} />
  if (data.content.length > MAX_LIVE_CHARS || TOO_DEEP.test(data.content) || unopened === data || isWritingMessage)
    return <CodeFileEditor beginning={readOnlyView} filename={filename} hostPath={hostPath} variant="text" wrapLines />
  const readOnlyNote = unsaveable === data ? UNSAVEABLE_TEXT_NOTE : readOnlyNoteOf(data)
  if (readOnlyNote)
    return (
      <ReadOnlyDocument hostPath={hostPath} note={readOnlyNote} readAgain={refetch} version={data.version}>
        {readOnlyView}
      </ReadOnlyDocument>
    )
  // As a formatted page, the headers of a message would run into one line. It is shown as a message and edited as plain text.
  if (isMessageDocument(data.content))
    return (
      <ReadOnlyDocument
        hostPath={hostPath}
        note={
          <span className="flex items-center justify-between">
            A message, as it will be sent.
            <Button onClick={() => setWritingMessage(true)} size="xs" variant="ghost">
              Edit
            </Button>
          </span>
        }
        readAgain={refetch}
        version={data.version}
      >
        {readOnlyView}
      </ReadOnlyDocument>
    )
  return (
    <MarkdownDocument>
      <LiveDocument
        hostPath={hostPath}
        initial={data}
        onFailed={() => setUnopened(data)}
        onUnsaveable={() => setUnsaveable(data)}
        onUpdated={() => markUpdated()}
      />
    </MarkdownDocument>
  )
}

type ReadOnlyDocumentProps = { children: ReactNode; hostPath: string; note: ReactNode; readAgain: ReadAgain; version: string }

/** Becomes editable as soon as the file can be saved. */
function ReadOnlyDocument({ children, hostPath, note, readAgain, version }: ReadOnlyDocumentProps) {
  useReadAgain(hostPath, version, readAgain)
  return (
    <div className="flex min-h-full flex-col">
      <div className="sticky top-0 z-10 bg-background">
        <ReadOnlyNote>{note}</ReadOnlyNote>
      </div>
      <div className="grow">{children}</div>
    </div>
  )
}
