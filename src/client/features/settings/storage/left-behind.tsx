/*
 * Lists what wasn't brought over, with the reason and a way to see it in the file manager. One
 * button below the list retries for everything at once, not for a single row. The rows come from a
 * query and are shown bit by bit through `useGrowingList`.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { nameOf } from '../../../../shared/host-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useGrowingList } from '../growing-list.tsx'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { PathTooltip } from '../../../common/files/trail/path-tooltip.tsx'

/** What an upgrade or a move couldn't bring over, and why. Renders nothing if all is there. None of it may be offered for deletion. */
export function LeftBehind() {
  // Until the query has data this is an empty list, so the section stays hidden while loading
  // instead of flashing up.
  const left = useQuery(rpcClient.workspaces.leftBehind.list.queryOptions()).data ?? []
  // `end` is rendered inside the rows, after the last one shown, while "Try again" stays below
  // them.
  const { end, shown } = useGrowingList(left.length)
  const retrying = useMutation(
    rpcClient.workspaces.leftBehind.retry.mutationOptions({
      // An empty reason becomes undefined, so the toast doesn't get an empty description.
      onError: (cause) => toast.error('Couldn’t restart Tesselwick', { cause, description: reasonOf(cause) || undefined }),
      // A retry that can't be done right away is an ordinary outcome, not an error. The person is
      // told when it will happen instead. Other outcomes show no message here.
      onSuccess(outcome) {
        if (outcome === 'unsupported') toast('Tesselwick tries again the next time it starts')
      },
    }),
  )
  // Has to stay below the hooks: React needs the same hooks on each render, and the list can go
  // from empty to filled between two of them.
  if (!left.length) return null
  return (
    <div {...settingAnchor('left-behind')}>
      <SettingsSection title="Not brought over">
        <p className="text-xs text-muted-foreground">These stay untouched where they are. Tesselwick tries again each time it starts.</p>
        <SettingsRows>
          {left.slice(0, shown).map(({ name, reason, where }) => (
            <SettingRow
              help={reason}
              key={where}
              title={
                <PathTooltip path={where}>
                  <span>{name ?? nameOf(where)}</span>
                </PathTooltip>
              }
            >
              <Button onClick={() => showInFileManager(where)} size="sm" type="button" variant="outline">
                Show in folder
              </Button>
            </SettingRow>
          ))}
          {end}
        </SettingsRows>
        <Button
          className="justify-self-start"
          disabled={retrying.isPending}
          onClick={() => retrying.mutate({})}
          size="sm"
          type="button"
          variant="outline"
        >
          Try again
        </Button>
      </SettingsSection>
    </div>
  )
}
