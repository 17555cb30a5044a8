import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import type { Destination } from '../folder-flow.ts'
import { contentsLine, WARNINGS } from './destination-words.ts'

type DestinationLineProps = {
  destination: Destination
  /** Set to false if the text around it already says what the folder contains. */
  withContents?: boolean
  className?: string
}

/** What a folder already contains, and any warning about it. */
function DestinationLine({ className, destination, withContents = true }: DestinationLineProps) {
  const { path, verdict } = destination
  const asks = withContents && verdict.kind === 'workspace'
  const { data } = useQuery(rpcClient.workspaces.summary.queryOptions({ input: { path }, enabled: asks }))
  const contents = withContents ? contentsLine(destination, data?.chats) : undefined
  const warning = verdict.warning && WARNINGS[verdict.warning]
  if (!contents && !warning) return null
  return (
    <span className={cn('block text-xs', className)}>
      {contents && <span className="block text-muted-foreground">{contents}</span>}
      {warning && <span className="block text-warning-ink">{warning}</span>}
    </span>
  )
}

type DestinationRowProps = {
  path: string
  /** Undefined until the folder has been checked. */
  destination?: Destination
  appearance?: 'setup'
  /** Set for a folder that the app can't open. */
  dim?: boolean
  withContents?: boolean
  end?: ReactNode
  className?: string
}

/** A possible location for the Tesselwick folder. */
export const DestinationRow = ({
  appearance,
  className,
  destination,
  dim = false,
  end,
  path,
  withContents = true,
}: DestinationRowProps) => (
  <div className={cn('flex min-w-0 items-center gap-3', className)}>
    <div className={cn('flex min-w-0 flex-1 items-center gap-2.5', dim && 'opacity-45 grayscale')}>
      {appearance !== 'setup' && <SystemFolderIcon className="size-5 shrink-0" />}
      <div className="min-w-0 flex-1 text-left">
        <FolderTrail
          className={cn(appearance === 'setup' ? 'text-base font-medium' : 'text-sm')}
          muteParents={appearance === 'setup'}
          path={path}
        />
        {destination && <DestinationLine className="mt-0.5" destination={destination} withContents={withContents} />}
      </div>
    </div>
    {end}
  </div>
)
