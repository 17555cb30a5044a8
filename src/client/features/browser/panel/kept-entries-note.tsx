import { useMutation, useQuery } from '@tanstack/react-query'
import { X } from 'lucide-react'
import type { KeptEntries } from '../../../../shared/browser/kept-entries.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { sendKeyboardTo } from '../../../common/pages/pool.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { CopyLabelButton } from '../../../kit/ui/cells.tsx'

const MOST_SHOWN = 200

/** Offers above a page what the person wrote there and didn't send before it was lost. */
export function KeptEntriesNote({ targetId }: { targetId: BrowserTargetId }) {
  const { data } = useQuery(liveOptions(rpcClient.browser.live.keptEntries)())
  const kept = data?.find((each) => each.targetId === targetId)
  return kept && <Note key={kept.id} kept={kept} />
}

function Note({ kept }: { kept: KeptEntries }) {
  const { id, targetId, text } = kept
  const putBack = useMutation({ mutationFn: () => rpcClient.browser.keptEntries.putBack.call({ id, targetId }) })
  const dismiss = useMutation({ mutationFn: () => rpcClient.browser.keptEntries.dismiss.call({ id, targetId }) })
  const excerpt = text.slice(0, MOST_SHOWN).replace(/\s+/g, ' ')
  const hasNoPlace = putBack.data === false
  const what = hasNoPlace
    ? 'There’s no empty field for this here'
    : text
      ? 'Your latest text here wasn’t sent'
      : 'What you chose here wasn’t sent'
  return (
    <div className="flex flex-none items-center gap-2 border-b border-border bg-brand-soft py-1 pr-2 pl-4 text-xs" role="status">
      <span className="min-w-0 grow truncate" title={excerpt}>
        {excerpt ? `${what}: “${excerpt}”` : `${what}.`}
      </span>
      <Button
        disabled={putBack.isPending}
        // The person goes on in the page.
        onClick={() => putBack.mutate(undefined, { onSuccess: (isAll) => isAll && sendKeyboardTo(targetId) })}
        size="xs"
        type="button"
        variant="outline"
      >
        Put back
      </Button>
      {text && <CopyLabelButton label="Copy" onCopy={() => copy(kept)} variant="outline" />}
      <Button aria-label="Dismiss" onClick={() => dismiss.mutate()} size="icon-sm" type="button" variant="ghost">
        <X size={14} />
      </Button>
    </div>
  )
}

const copy = ({ markup, text }: KeptEntries) =>
  navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, ...(markup !== undefined && { 'text/html': markup }) })])
