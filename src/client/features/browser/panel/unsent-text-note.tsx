import { useMutation, useQuery } from '@tanstack/react-query'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { CopyLabelButton } from '../../../kit/ui/cells.tsx'

/**
 * Offers above a page what the person wrote there before they had to sign in again. Others may look at the screen, so the words aren't
 * shown.
 */
export function UnsentTextNote({ targetId }: { targetId: BrowserTargetId }) {
  const { data } = useQuery(liveOptions(rpcClient.browser.live.unsentTexts)())
  const dismiss = useMutation({ mutationFn: () => rpcClient.browser.dismissUnsentText.call({ targetId }) })
  const unsent = data?.find((each) => each.targetId === targetId)
  if (!unsent) return null
  const { markup, text } = unsent
  const copy = () =>
    navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, ...(markup !== undefined && { 'text/html': markup }) })])
  return (
    <div className="flex flex-none items-center gap-2 border-b border-border bg-brand-soft py-1 pr-2 pl-4 text-xs" role="status">
      <span className="min-w-0 grow truncate">You wrote a text here that wasn’t sent</span>
      <CopyLabelButton label="Copy" onCopy={copy} variant="outline" />
      <Button onClick={() => dismiss.mutate()} size="xs" type="button" variant="ghost">
        Dismiss
      </Button>
    </div>
  )
}
