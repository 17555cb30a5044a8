import { useQuery } from '@tanstack/react-query'
import { TriangleAlert } from 'lucide-react'
import { pageConnection } from '../../../common/base/page-connection.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'

const WORDS = {
  certificate: 'You chose to trust this site’s certificate. Others may be able to read what you see and type here.',
  insecure: 'Others on the network can read what you see and type here.',
}

/** Warns if a page's connection isn't private. */
export function ConnectionMark({ url }: { url: string }) {
  const { data: exceptions } = useQuery(liveOptions(rpcClient.browser.live.certificateExceptions)())
  const connection = pageConnection(url, exceptions)
  if (connection !== 'certificate' && connection !== 'insecure') return null
  return (
    <ToolbarTooltip label={WORDS[connection]}>
      <span className="flex flex-none items-center gap-1 px-1.5 text-xs text-warning-ink">
        <TriangleAlert className="size-3.5" />
        Not secure
      </span>
    </ToolbarTooltip>
  )
}
