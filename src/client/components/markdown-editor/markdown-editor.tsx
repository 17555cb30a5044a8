import { isDefinedError } from '@orpc/client'
import { useQuery } from '@tanstack/react-query'
import { isMessageDocument } from '@tesselwick/shared/reply-fences/message.ts'
import { useState, type ReactNode } from 'react'
import { rpcClient } from '../../rpc/client.ts'
import { CodeFileEditor } from '../code-editor/code-file-editor.tsx'
import { UnreadText } from '../code-editor/unread-text.tsx'
import { ReadOnlyNote, readOnlyNoteOf, UNSAVEABLE_TEXT_NOTE } from '../document-viewers/states/editor-notes.tsx'
import { FileLoading } from '../document-viewers/states/file-loading.tsx'
import { useReadAgain, type ReadAgain } from '../document-viewers/states/use-read-again.ts'
import { useMarkUpdated } from '../document-viewers/states/use-updated-note.ts'
import { MarkdownDocument } from '../markdown/document/markdown-document.tsx'
import { Button } from '../ui/button.tsx'
import { LiveDocument } from './live-document.tsx'

/** Longer texts are quicker to write as text. */
const MAX_LIVE_CHARS = 500_000

/** Quotes and lists in each other, deeper than anybody writes: the page would stand still over them. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-+*](?=[ \t])|\d{1,9}[.)](?=[ \t]))){100}/m

type MarkdownEditorProps = {
  filename: string
  hostPath: string
  /** The document as it is only read, for a file that cannot be saved or is too large to be opened whole. */
  readOnlyView: ReactNode
}

/** A Markdown file in its own place, where it is written. Callers key it by the file. */
export function MarkdownEditor({ filename, hostPath, readOnlyView }: MarkdownEditorProps) {
  // Each editor reads the file anew: what another one had read may be old by now.
  const { data, error, isFetchedAfterMount, refetch } = useQuery(
    rpcClient.files.read.queryOptions({
      input: { path: hostPath },
      gcTime: 0,
      refetchOnMount: 'always',
      refetchOnReconnect: false,
      refetchOnWindowFocus: false,
      staleTime: Infinity,
      structuralSharing: false,
    }),
  )
  /** What was read of a file that cannot be written in after all. */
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
  // As a page, its headers would run into one line: it is read as what it is, and written as text.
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

/** It is written in again as soon as its file can be saved. */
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
