/*
 * Shows how far the upgrade has come, or asks for a decision when the disk lacks room. The live
 * progress query drives everything: undefined means no word yet, an object carries counts or the
 * lacking room, and null means the upgrade has ended. Answers go back as a mutation, and the
 * screen changes only when the next progress arrives.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useEffect } from 'react'
import { lackingDisk, type LackingRoom } from '../../shared/upgrade-progress.ts'
import { formatNumber } from '../kit/tools/format-number.ts'
import { liveOptions, rpcClient } from '../common/base/rpc/client.ts'
import { SetupPage } from '../features/setup/setup-page.tsx'
import { Button } from '../kit/ui/button.tsx'
import { Progress } from '../kit/ui/progress.tsx'
import { BarRow } from '../common/base/bar-row.tsx'

/** Shown while the chats of an earlier version are converted. Afterwards the window reloads. */
export function UpgradeScreen() {
  const progress = useQuery(liveOptions(rpcClient.upgrades.live.progress)()).data
  // Without progress the counts are 0, and the bar then gets null instead of the NaN of 0 / 0.
  // With 30 of 120 it gets 25.
  const { all, done, lacking } = progress ?? { all: 0, done: 0 }
  // The comparison must be strict: undefined also occurs while the query loads, and reloading then
  // would repeat without end.
  const hasEnded = progress === null
  useEffect(() => {
    if (hasEnded) location.reload()
  }, [hasEnded])
  return (
    <div className="flex h-full flex-col">
      <BarRow />
      {lacking ? (
        <RoomPage lacking={lacking} />
      ) : (
        <SetupPage
          align="center"
          subtitle="Tesselwick is getting what you have from an earlier version ready. This happens once."
          title="Bringing your chats over"
        >
          <Progress aria-label="Chats brought over" className="mx-auto max-w-64" value={all ? (done / all) * 100 : null} />
          <p aria-hidden className="mt-2 min-h-5 text-center text-sm text-muted-foreground tabular-nums">
            {all > 0 && `${formatNumber(done)} of ${formatNumber(all)}`}
          </p>
        </SetupPage>
      )}
    </div>
  )
}

/** Asks what to do if the chats don't fit on the disk. */
function RoomPage({ lacking }: { lacking: LackingRoom }) {
  const answering = useMutation(rpcClient.upgrades.answer.mutationOptions())
  // The buttons aren't disabled meanwhile, because a disabled button loses the focus.
  const answer = (answered: 'again' | 'without') => {
    // A second press while the first answer is under way does nothing.
    if (!answering.isPending) answering.mutate(answered)
  }
  // If room is still lacking after a retry, this component stays mounted, so the focus stays where
  // it was and only the texts change.
  return (
    <SetupPage
      align="center"
      subtitle={`Free up ${formatBytes(lacking.bytes)} on ${lackingDisk(lacking)}, so that Tesselwick can bring them over from an earlier version. Nothing has been changed yet.`}
      title={`There ${lacking.isStill ? 'still ' : ''}isn’t enough room for your chats`}
    >
      <div className="flex justify-center gap-2">
        <Button onClick={() => answer('without')} type="button" variant="outline">
          Open without them
        </Button>
        <Button autoFocus onClick={() => answer('again')} type="button">
          Try again
        </Button>
      </div>
    </SetupPage>
  )
}
