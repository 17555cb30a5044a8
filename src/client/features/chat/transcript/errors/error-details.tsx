import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { CopyButton } from '../../../../kit/ui/copy-button.tsx'
import { detailBody, detailFacts, detailsText } from './failure-details.ts'

/** The details of a failure, to read and to copy. */
export function ErrorDetails({ error, message }: { error: MessageError; message: Pick<TranscriptMessage, 'metadata'> }) {
  const body = detailBody(error)
  return (
    <div className="relative rounded-xl bg-muted p-3 text-xs select-text" data-slot="error-details">
      <CopyButton
        className="absolute top-1 right-1"
        iconSize={14}
        label="Copy error details"
        onCopy={() => navigator.clipboard.writeText(detailsText(error, message))}
        size="icon-sm"
        tooltip="Copy error details"
      />
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-4 gap-y-1 pr-8">
        {detailFacts(error, message).map(({ label, value }) => (
          <div className="contents" key={label}>
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="wrap-anywhere">{value}</dd>
          </div>
        ))}
      </dl>
      {body && <pre className="mt-3 border-t border-border pt-3 font-mono wrap-anywhere whitespace-pre-wrap">{body}</pre>}
    </div>
  )
}
