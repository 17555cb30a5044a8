/*
 * Draws one live query's two counts twice: as a percentage in the bar and as words below it, with
 * `BarRow` kept above both.
 */
import { useQuery } from '@tanstack/react-query'
import { formatNumber } from '../../lib/format-number.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { SetupPage } from '../setup/setup-page.tsx'
import { Progress } from '../ui/progress.tsx'
import { BarRow } from './bar-row.tsx'

/** Shown while the chats of an earlier version are converted. Afterwards the window reloads. */
export function UpgradeScreen() {
  // Until the first counts arrive both are 0: the bar then gets null instead of 0 / 0, and the
  // text stays empty. With 10 of 40 done it gets 25.
  const { all, done } = useQuery(liveOptions(rpcClient.upgrades.live.progress)()).data ?? { all: 0, done: 0 }
  return (
    <div className="flex h-full flex-col">
      <BarRow />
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
    </div>
  )
}
