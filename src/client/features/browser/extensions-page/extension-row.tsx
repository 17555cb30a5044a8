/*
 * Renders an extension with a menu for pinning and removing it, a switch, and blocks that appear
 * only when they apply: a refusal, an app that doesn't connect, or an update that waits for
 * consent. Each action is an RPC call handed to `act` together with a message that names the
 * extension. Nothing is changed ahead of the answer: the switch and the menu text follow the
 * `extension` prop, so they change once the parent passes a new one.
 */
import { useState } from 'react'
import type { ListedExtension } from '../../../../shared/browser/extensions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'
import { Switch } from '../../../kit/ui/switch.tsx'
import { act } from '../extensions/act.ts'
import { ExtensionIcon } from '../extensions/extension-icon.tsx'
import { isRefused, NotConnectedSteps } from '../extensions/not-connected-steps.tsx'

/** One extension, with its state and a switch. */
export function ExtensionRow({ extension }: { extension: ListedExtension }) {
  // Any `refusal` other than null locks the switch, whether the extension is on or off. Its text
  // gets a full stop when shown, so it has to come without one. `update` carries a version and the
  // lines to agree to; accepting sends that same version back, so the consent names the one whose
  // lines were on screen.
  const { description, desktopApp, enabled, id, name, pinned, refusal, update, version } = extension
  // The menu item only sets this, which opens the dialog. `remove` is called from the dialog's
  // confirmation, so choosing the item deletes nothing yet.
  const [isRemoving, setRemoving] = useState(false)
  // `setPinned` is sent the opposite of the rendered value, so a pinned extension sends false.
  // `setEnabled` is sent the state that the switch asks for.
  const { acceptUpdate, remove, setEnabled, setPinned } = rpcClient.browserExtensions
  // The three columns hold the icon, the text and the controls. The optional blocks start in the
  // second, so they line up with the text.
  return (
    <section aria-label={name} className="grid grid-cols-[auto_1fr_auto] gap-x-3 gap-y-3 px-3.5 py-3">
      <ExtensionIcon className="mt-0.5 size-8" extension={extension} />
      <div className="min-w-0">
        <h2 className="font-medium wrap-anywhere">
          {name} <span className="font-normal text-muted-foreground tabular-nums">{version}</span>
        </h2>
        <p className="line-clamp-2 text-xs text-pretty wrap-anywhere text-muted-foreground" dir="auto">
          {description}
        </p>
      </div>
      <div className="flex items-center gap-2 self-start">
        <MoreMenu label={name}>
          <DropdownMenuItem onSelect={() => act(setPinned.call({ id, pinned: !pinned }), `Couldn’t change ${name}`)}>
            {pinned ? 'Hide from the browser’s toolbar' : 'Show in the browser’s toolbar'}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem onSelect={() => setRemoving(true)} variant="destructive">
            Remove…
          </DropdownMenuItem>
        </MoreMenu>
        <Switch
          aria-label={`Run ${name}`}
          checked={enabled}
          disabled={refusal !== null}
          onCheckedChange={(isOn) =>
            act(setEnabled.call({ enabled: isOn, id }), isOn ? `Couldn’t turn on ${name}` : `Couldn’t turn off ${name}`)
          }
        />
      </div>
      {refusal && <p className="col-start-2 text-warning-ink">{refusal}.</p>}
      {isRefused(extension) && (
        <div className="col-start-2 grid gap-2">
          <p className="text-warning-ink">{desktopApp?.name ?? 'Its app'} doesn’t work with this browser yet.</p>
          <NotConnectedSteps extension={extension} />
        </div>
      )}
      {update && (
        <div className="col-start-2 grid justify-items-start gap-2">
          <p className="text-warning-ink">The new version asks for more. Until you allow it, the one you have stays.</p>
          <ul className="grid list-disc gap-1 pl-5 wrap-anywhere marker:text-muted-foreground">
            {update.lines.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
          <Button
            onClick={() => act(acceptUpdate.call({ id, version: update.version }), `Couldn’t update ${name}`)}
            size="sm"
            type="button"
          >
            Allow and update
          </Button>
        </div>
      )}
      <ConfirmDialog
        action="Remove"
        description="Everything it stored on this computer is removed, too."
        onConfirm={() => act(remove.call({ id }), `Couldn’t remove ${name}`)}
        onOpenChange={setRemoving}
        open={isRemoving}
        title={`Remove “${name}”?`}
        variant="destructive"
      />
    </section>
  )
}
