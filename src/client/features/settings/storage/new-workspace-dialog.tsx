/*
 * Asks for a name, a color and whether to copy sign-ins, then creates the workspace. Both buttons
 * lead to `make`, which creates it first and, if asked to, then switches to it with the new id.
 * The dialog stays busy over both steps, and while busy it can't be dismissed or sent again. An
 * error in creating appears inside the dialog, with the person's entries kept for another try.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useId, useState } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Checkbox } from '../../../kit/ui/checkbox.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogBody, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Label } from '../../../kit/ui/label.tsx'
import { useSwitchWorkspace } from './use-switch-workspace.ts'
import { WORKSPACE_COLORS, WorkspaceDot } from './workspace-colors.tsx'

/**
 * The parent owns the open state. `onClose` has to set `isOpen` to false, or the dialog stays open
 * with an empty name.
 */
type NewWorkspaceDialogProps = { isOpen: boolean; onClose: () => void }

/** Creates a workspace in the app's own folder, and optionally opens it. */
export function NewWorkspaceDialog({ isOpen, onClose }: NewWorkspaceDialogProps) {
  const client = useQueryClient()
  // A prefix that is unique to this dialog. It links the label to its input and gives the radio
  // buttons one shared name, which makes them a single group.
  const fields = useId()
  const [name, setName] = useState('')
  const [color, setColor] = useState(WORKSPACE_COLORS[0])
  const [copySignIns, setCopySignIns] = useState(false)
  // Covers the switch that follows creation, when `making` is no longer pending.
  const [isOpening, setOpening] = useState(false)
  const switching = useSwitchWorkspace()
  // The checks and the request use the trimmed name: " Work " is created as "Work", and a name of
  // spaces alone counts as empty.
  const given = name.trim()

  // This `onSuccess` runs before the one passed to `mutate` in `make`. It returns its promise, so
  // the workspace queries have been refreshed before the dialog closes or the switch begins.
  const making = useMutation({
    mutationFn: () => rpcClient.workspaces.create.call({ color, copySignIns, name: given }),
    onSuccess: () => client.invalidateQueries({ queryKey: rpcClient.workspaces.key() }),
  })
  const isBusy = making.isPending || isOpening
  // Clears the name and any error, because the component stays mounted while closed and would show
  // them the next time. The color and the checkbox keep their values.
  const close = () => {
    setOpening(false)
    setName('')
    making.reset()
    onClose()
  }
  const make = (opens: boolean) => {
    // Guards here as well as on the buttons, since submitting the form also ends up in this
    // function.
    if (!given || isBusy) return
    // The first argument is undefined because `mutationFn` reads the fields itself.
    making.mutate(undefined, {
      onSuccess({ id }) {
        if (!opens) return close()
        // Set before the switch starts, so there is no gap in which the buttons are enabled again.
        setOpening(true)
        // If the app restarts, keep the dialog until the window closes.
        switching.mutate({ id, name: given }, { onSettled: (answer) => answer?.outcome !== 'relaunching' && close() })
      },
    })
  }
  // Dismissing goes through the `isBusy` check, but `make` calls `close` directly, as it has to
  // close a dialog that is still busy. If the switch fails, `answer` is undefined, which isn't
  // 'relaunching', so the dialog closes then too.
  return (
    <Dialog onOpenChange={(open) => !open && !isBusy && close()} open={isOpen}>
      <DialogContent>
        <form
          className="contents"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            // Submitting means "Create"; the other button has type "button" so that it doesn't
            // submit.
            event.preventDefault()
            make(false)
          }}
        >
          <DialogHeader>
            <DialogTitle>New workspace</DialogTitle>
          </DialogHeader>
          <DialogBody className="grid gap-4">
            <div className="grid gap-1.5">
              <Label htmlFor={`${fields}-name`}>Name</Label>
              <Input autoFocus id={`${fields}-name`} maxLength={100} onChange={({ target }) => setName(target.value)} value={name} />
            </div>
            <fieldset className="grid gap-1.5">
              <legend className="pb-1.5 text-sm font-medium">Color</legend>
              <div className="flex flex-wrap gap-1">
                {WORKSPACE_COLORS.map((each) => (
                  <label
                    className={cn(
                      'grid size-8 cursor-pointer place-items-center rounded-md hover:bg-accent has-focus-visible:outline-3 has-focus-visible:outline-ring/50',
                      each === color && 'bg-accent inset-ring inset-ring-input',
                    )}
                    key={each}
                  >
                    <input
                      aria-label={each}
                      checked={each === color}
                      className="sr-only"
                      name={`${fields}-color`}
                      onChange={() => setColor(each)}
                      type="radio"
                    />
                    <WorkspaceDot className="size-4" color={each} />
                  </label>
                ))}
              </div>
            </fieldset>
            <Label className="flex items-center gap-2 font-normal">
              <Checkbox checked={copySignIns} onCheckedChange={(checked) => setCopySignIns(checked === true)} />
              Copy sign-ins
            </Label>
            {making.error && (
              <p className="text-destructive-ink" role="alert">
                Couldn’t make the workspace. {reasonOf(making.error)}
              </p>
            )}
          </DialogBody>
          <DialogFooter>
            <Button disabled={!given || isBusy} onClick={() => make(true)} type="button" variant="outline">
              {isOpening ? 'Opening…' : 'Create and open'}
            </Button>
            <Button disabled={!given || isBusy} type="submit" variant="brand">
              Create
            </Button>
          </DialogFooter>
        </form>
        <DialogCloseButton />
      </DialogContent>
    </Dialog>
  )
}
