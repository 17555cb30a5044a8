/*
 * Asks for confirmation before an app is removed and, if the built-in browser still holds its
 * sign-in, offers to sign out as well. The question reads the browser's cookie sites, lets
 * `signInLeft` derive the leftover sign-in, and hands that to `signOutOf` from the callback that
 * `remove` calls once the app is gone.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { BoxRow } from '../../../kit/ui/clearing-panel.tsx'
import { AlertDialog, AlertDialogContent } from '../../../kit/ui/alert-dialog.tsx'
import { ConfirmQuestion } from '../../../kit/ui/confirm-dialog.tsx'
import { useWorkspaceApps } from '../use-apps.ts'
import { signInLeft } from './sign-in-left.ts'
import { signOutOf } from './sign-out.ts'

type RemoveAppProps = {
  app: ListedApp
  /** Removes the app, and calls `done` once it is gone. */
  remove: (done: () => void) => void
}
type RemoveAppDialogProps = RemoveAppProps & { open: boolean; onOpenChange: (open: boolean) => void }

/** Asks before an app is removed, and names what stays or goes with it. */
export const RemoveAppDialog = ({ onOpenChange, open, ...props }: RemoveAppDialogProps) => (
  <AlertDialog onOpenChange={onOpenChange} open={open}>
    <AlertDialogContent>
      <RemoveApp {...props} />
    </AlertDialogContent>
  </AlertDialog>
)

function RemoveApp({ app, remove }: RemoveAppProps) {
  const { name, slug, type } = app
  const apps = useWorkspaceApps() ?? []
  // Only a web app can leave a sign-in, so other types skip the call. `gcTime: 0` drops the answer
  // when the dialog's content unmounts, so old cookie sites aren't reused. If the read fails,
  // `data` stays undefined and the question is asked without the checkbox.
  const { data } = useQuery(rpcClient.browsingData.amounts.queryOptions({ enabled: type === 'web', gcTime: 0, retry: false }))
  const left = data && signInLeft(app, apps, data.cookieSites)
  // Signing out needs an explicit tick, because it can also end the sign-in of other apps.
  const [signsOut, setSignsOut] = useState(false)
  const runsServer = app.type === 'mcp-local' && !app.bundled
  return (
    <ConfirmQuestion
      action="Remove"
      description={
        <>
          Agents can’t use it anymore on any of your computers, and forget what they learned about it.{' '}
          {runsServer
            ? `Anything its server saved there goes to the ${osConventions().trash}, as a folder named “${slug}”.`
            : (left?.told ?? `Nothing in ${name} itself changes.`)}
        </>
      }
      onConfirm={() => remove(() => left && signsOut && signOutOf(left))}
      title={`Remove ${name}?`}
      variant="destructive"
    >
      {left && <BoxRow checked={signsOut} detail={`Also signs you out of ${left.ends}.`} label="Sign out" onCheckedChange={setSignsOut} />}
    </ConfirmQuestion>
  )
}
