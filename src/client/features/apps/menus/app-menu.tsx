import { useMutation } from '@tanstack/react-query'
import { Ellipsis, LogOut, PencilLine, PlugZap, Trash2, UserPen } from 'lucide-react'
import { useRef, useState, type ReactElement, type ReactNode } from 'react'
import type { AppStatus, ListedApp } from '../../../../shared/apps/listed-app.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import type { Destination } from '../../../common/files/open/destinations.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../kit/ui/button.tsx'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../../../kit/ui/context-menu.tsx'
import { Dialog, DialogContent } from '../../../kit/ui/dialog.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { contextMenuComponents, dropdownMenuComponents, type MenuComponents } from '../../../kit/ui/menu-components.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useWorkspaceApps } from '../use-apps.ts'
import { NameForm } from './name-form.tsx'
import { RemoveAppDialog } from './remove-app-dialog.tsx'
import { offerSignOut } from './sign-out.ts'

type AppMenuInputs = ListedApp & {
  /** Called once the app has been removed from the workspace. */
  onRemoved?: () => void
}

/** In these states, this computer may hold a sign-in, or permission to run the app's server. */
const MAY_HOLD_SIGN_IN: readonly AppStatus[] = ['connected', 'failed', 'stale']

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The actions for an app, as rows for both kinds of menu. `dialog` must be rendered beside the menu. */
function useAppMenu({ onRemoved, ...app }: AppMenuInputs) {
  const { account = '', hasCredential, name, slug, status, type } = app
  const { trash } = osConventions()
  const [asked, setAsked] = useState<'account' | 'name' | 'removal'>()
  // Let the dialog take the focus, instead of returning it to where the menu was opened.
  const opensDialog = useRef(false)
  const ask = (dialog: typeof asked) => () => {
    opensDialog.current = true
    setAsked(dialog)
  }
  const close = () => setAsked(undefined)
  const test = useAppTest(name)
  const failing = (title: string) => ({ onError: (cause: unknown) => void toast.error(title, { cause, description: reasonOf(cause) }) })
  const naming = useMutation(rpcClient.apps.nameAccount.mutationOptions(failing('Couldn’t name this account')))
  const renaming = useMutation(rpcClient.apps.rename.mutationOptions(failing(`Couldn’t rename ${name}`)))
  const apps = useWorkspaceApps() ?? []
  const disconnecting = useMutation(
    rpcClient.apps.disconnect.mutationOptions({
      ...failing(`Couldn’t disconnect ${name}`),
      // By the time it is disconnected, the list no longer says that it was connected.
      onMutate: () => app,
      onSuccess: (_, __, before) => offerSignOut(before, apps),
    }),
  )
  const removing = useMutation(
    rpcClient.apps.remove.mutationOptions({
      ...failing(`Couldn’t remove ${name}`),
      onSuccess({ kept }) {
        onRemoved?.()
        if (kept)
          toast.info(`Removed ${name}`, { description: `What its server saved couldn’t go to the ${trash}. It’s still in ${kept}.` })
      },
    }),
  )
  return {
    items: ({ Item, Separator }: Pick<MenuComponents, 'Item' | 'Separator'>) => (
      <>
        {/* A website has no connection to test: only its pages show whether the person is signed in. */}
        {type !== 'web' && (
          <Item disabled={test.isPending} onSelect={() => test.mutate({ slug })}>
            <PlugZap {...MARK} />
            Test connection
          </Item>
        )}
        <Item onSelect={ask('name')}>
          <PencilLine {...MARK} />
          Rename…
        </Item>
        <Item onSelect={ask('account')}>
          <UserPen {...MARK} />
          {account ? 'Rename account…' : 'Name this account…'}
        </Item>
        {(hasCredential || app.connection?.webHere || (status && MAY_HOLD_SIGN_IN.includes(status))) && (
          <Item onSelect={() => disconnecting.mutate({ slug })}>
            <LogOut {...MARK} />
            Disconnect on this computer
          </Item>
        )}
        <Separator />
        <Item onSelect={ask('removal')} variant="destructive">
          <Trash2 {...MARK} />
          Remove…
        </Item>
      </>
    ),
    dialog: (
      <>
        <AccountDialog
          initial={account}
          name={name}
          onOpenChange={close}
          onSave={(next) => {
            close()
            naming.mutate({ account: next, slug })
          }}
          open={asked === 'account'}
        />
        <Dialog onOpenChange={close} open={asked === 'name'}>
          <DialogContent maxWidth="26rem">
            {asked === 'name' && (
              <NameForm
                description="Agents and your other computers use this name, too."
                initial={name}
                isRequired
                label="Name"
                onCancel={close}
                onSave={(next) => {
                  close()
                  if (next !== name) renaming.mutate({ name: next, slug })
                }}
                title={`Rename ${name}`}
              />
            )}
          </DialogContent>
        </Dialog>
        <RemoveAppDialog
          app={app}
          onOpenChange={close}
          open={asked === 'removal'}
          // The menu goes with the app, and a callback given to `mutate` with it. A failure has been shown by then.
          remove={(done) => void removing.mutateAsync({ slug }).then(done, () => {})}
        />
      </>
    ),
    onCloseAutoFocus: (event: Event) => {
      if (opensDialog.current) event.preventDefault()
      opensDialog.current = false
    },
  }
}

/** The app's menu, behind a button with three dots. */
export function AppMenuButton(app: AppMenuInputs) {
  const { dialog, items, onCloseAutoFocus } = useAppMenu(app)
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button aria-label={`More for ${app.name}`} size="icon-sm" variant="ghost-toolbar">
            <Ellipsis absoluteStrokeWidth size={16} strokeWidth={2} />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="min-w-52" onCloseAutoFocus={onCloseAutoFocus}>
          {items(dropdownMenuComponents)}
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog}
    </>
  )
}

type AppContextMenuProps = AppMenuInputs & {
  /** The element that stands for the app. */
  children: ReactElement
  /** The ways to open the app, for the top of the menu. */
  opens: readonly Destination[]
}

/** The same menu on a right click, with the ways to open the app above it. */
export function AppContextMenu({ children, opens, ...app }: AppContextMenuProps) {
  const { dialog, items, onCloseAutoFocus } = useAppMenu(app)
  const rows: ReactNode[] = opens.flatMap(({ id, label, run }, index) => [
    id === 'copy' && index > 0 && <ContextMenuSeparator key="before-copy" />,
    <ContextMenuItem key={id} onSelect={run}>
      {label}
    </ContextMenuItem>,
  ])
  return (
    <>
      <ContextMenu modal={false}>
        <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
        <ContextMenuContent className="min-w-52" onCloseAutoFocus={onCloseAutoFocus}>
          {rows}
          {opens.length > 0 && <ContextMenuSeparator />}
          {items(contextMenuComponents)}
        </ContextMenuContent>
      </ContextMenu>
      {dialog}
    </>
  )
}

type AccountFormProps = {
  /** The account's current name, or an empty text. */
  initial: string
  /** The app's name. */
  name: string
  onSave: (account: string) => void
  onCancel: () => void
}
type AccountDialogProps = Omit<AccountFormProps, 'onCancel'> & { open: boolean; onOpenChange: (open: boolean) => void }

/** Lets the person name the account that an app is signed in to. */
const AccountDialog = ({ onOpenChange, open, ...form }: AccountDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxWidth="26rem">{open && <AccountForm {...form} onCancel={() => onOpenChange(false)} />}</DialogContent>
  </Dialog>
)

const AccountForm = ({ name, ...form }: AccountFormProps) => (
  <NameForm
    {...form}
    description={`A name like your email helps you tell your ${name} accounts apart.`}
    label="Account name"
    placeholder="you@example.com"
    title={form.initial ? 'Rename account' : 'Name this account'}
  />
)

/** Tests an app's connection again. The result arrives with the list of apps. */
const useAppTest = (name: string) =>
  useMutation(
    rpcClient.apps.test.mutationOptions({
      onError: (cause) => void toast.error(`Couldn’t test ${name}`, { cause, description: reasonOf(cause) }),
      onSuccess({ checks, passed, undecided }) {
        if (undecided) void toast.error(`Couldn’t test ${name}`, { description: undecided })
        else if (!passed) void toast.error(`Couldn’t connect ${name}`, { cause: checks.find(({ status }) => status === 'fail')?.detail })
      },
    }),
  )
