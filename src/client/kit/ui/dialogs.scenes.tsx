/*
 * Small pages for the dialog tests, with controls on the window that a test can call. Both scenes
 * use one jotai store, created outside React, so that closeInnermost can read the same window
 * holds that the dialogs register. The isActive state stands for the selected tab and reaches the
 * dialogs through ActiveTabProvider. Nested stacks a tooltip, a menu and a question inside one
 * dialog, while Deletion leaves its work pending until the test settles it.
 */
import { createStore, Provider, useAtomValue } from 'jotai'
import { useState } from 'react'
import { ActiveTabProvider } from '../hooks/active-tab.ts'
import { windowHoldsAtom } from '../hooks/use-hold-window.ts'
import { DeleteWithProgressDialog } from '../../common/base/delete-with-progress.tsx'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogFooter,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog.tsx'
import { Button } from './button.tsx'
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from './dialog.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './dropdown-menu.tsx'
import { ToolbarTooltip } from './toolbar-tooltip.tsx'

/** Does what the window's close-tab shortcut does. */
const closeInnermost = () => store.get(windowHoldsAtom).at(-1)?.close?.()
/**
 * Passed to the Provider of each scene. With a store of its own, a scene would keep its holds
 * where closeInnermost can't see them. It is declared below that function, which is fine because
 * the function reads it only when called.
 */
const store = createStore()
// The last hold in the list is the innermost one. With no holds, or with one that has no close
// function, the call gives undefined instead of true or false.
Object.assign(window, { closeInnermost })

/**
 * Shows the length of the list as text, for example 2 while a dialog and a question inside it are
 * open in the active tab.
 */
const Holds = () => <output>{useAtomValue(windowHoldsAtom).length}</output>

export function Nested() {
  const [isActive, setActive] = useState(true)
  // Runs on each render. React keeps the setter the same, so a test can call it at any time.
  Object.assign(window, { setActive })
  return (
    <Provider store={store}>
      <Holds />
      <ActiveTabProvider value={{ id: 'one', isActive }}>
        <Dialog>
          <DialogTrigger asChild>
            <Button>Edit</Button>
          </DialogTrigger>
          <DialogContent>
            <DialogTitle>Edit the chat</DialogTitle>
            <ToolbarTooltip label="More of it">
              <Button>More</Button>
            </ToolbarTooltip>
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <Button>Colour</Button>
              </DropdownMenuTrigger>
              <DropdownMenuContent>
                <DropdownMenuItem>Red</DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
            <AlertDialog>
              <AlertDialogTrigger asChild>
                <Button>Delete</Button>
              </AlertDialogTrigger>
              <AlertDialogContent>
                <AlertDialogTitle>Delete it?</AlertDialogTitle>
                <AlertDialogFooter>
                  <AlertDialogCancel>Cancel</AlertDialogCancel>
                  <AlertDialogAction variant="destructive">Delete now</AlertDialogAction>
                </AlertDialogFooter>
              </AlertDialogContent>
            </AlertDialog>
          </DialogContent>
        </Dialog>
      </ActiveTabProvider>
    </Provider>
  )
}

export function Deletion() {
  const [isOpen, setOpen] = useState(false)
  const [isArchived, setArchived] = useState(false)
  const [isActive, setActive] = useState(true)
  Object.assign(window, { setActive })
  // Never settles by itself. The test decides when and how the deletion ends, which lets it look
  // at the running state for as long as it needs.
  const remove = () =>
    new Promise((resolve, reject) => {
      // Each attempt replaces both functions, so after a repeat they settle the newest promise.
      // The executor runs at once, so they are in place as soon as remove has been called.
      Object.assign(window, { finish: resolve, fail: () => reject(new Error('The disk is gone')) })
    })
  // The menu stands outside ActiveTabProvider, so this scene's isActive reaches the dialog but not
  // the menu that opens it.
  return (
    <Provider store={store}>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button>More</Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem onSelect={() => setOpen(true)}>Delete…</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <ActiveTabProvider value={{ id: 'one', isActive }}>
        <DeleteWithProgressDialog
          alternative={{ label: 'Archive instead', onSelect: () => setArchived(true) }}
          items={['One', 'Two']}
          onDelete={remove}
          onOpenChange={setOpen}
          open={isOpen}
          title="Delete 2 chats?"
        />
      </ActiveTabProvider>
      <output>{isArchived && 'Archived'}</output>
    </Provider>
  )
}
