/*
 * Lists the built-in browser's extensions and lets the person add one by its address. The rows
 * come from useBrowserExtensions, which is fed by a live query, so nothing on this page edits the
 * list. The form below the rows only sends a mutation, and a new extension appears once a new list
 * arrives. What the form keeps itself is the typed text and the state of its last attempt.
 */
import { useMutation } from '@tanstack/react-query'
import { Store } from 'lucide-react'
import { useState } from 'react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { useBrowserExtensions } from '../extensions/use-browser-extensions.ts'
import { useExtensionActions } from '../extensions/use-extension-actions.ts'
import { ExtensionRow } from './extension-row.tsx'

/** The page on which the person adds, removes and switches the extensions of the built-in browser. */
export function ExtensionsPage() {
  // Already sorted by name, so the rows keep their order when an extension is turned off and on.
  const extensions = useBrowserExtensions()
  const { openStore } = useExtensionActions()
  return (
    <div className="size-full overflow-y-auto">
      <div className="mx-auto grid w-full max-w-160 gap-6 px-6 py-10 text-sm">
        <header className="flex flex-wrap items-start justify-between gap-x-4 gap-y-3">
          <div className="min-w-0 flex-1 basis-64">
            <h1 className="text-lg font-semibold">Extensions</h1>
            <p className="text-pretty text-soft-foreground">They run in the in-app browser, the way they do in Chrome.</p>
            <p className="text-pretty text-muted-foreground">For now they can’t read or change the pages in your tabs.</p>
          </div>
          <Button onClick={openStore} size="sm" type="button" variant="outline">
            <Store absoluteStrokeWidth size={16} strokeWidth={1.5} />
            Chrome Web Store
          </Button>
        </header>
        <div className="divide-y divide-border rounded-xl bg-card shadow-sm">
          {extensions.length ? (
            extensions.map((extension) => <ExtensionRow extension={extension} key={extension.id} />)
          ) : (
            <p className="px-3.5 py-8 text-center text-pretty text-muted-foreground">
              Nothing is installed yet. Anything you add from the Chrome Web Store shows up here.
            </p>
          )}
        </div>
        <AddByAddress />
      </div>
    </div>
  )
}

/** For cases in which the store's own button can't reach the app. */
function AddByAddress() {
  const [address, setAddress] = useState('')
  // A result of false is not an error: the text stays in the field and no message appears. Only
  // true empties the field. A rejected call sets isError, and its message is shown under the
  // field.
  const adding = useMutation(
    rpcClient.browserExtensions.add.mutationOptions({ onSuccess: (isAdded: boolean) => isAdded && setAddress('') }),
  )
  // Both versions of the last paragraph carry the id that aria-describedby names, so the field is
  // described by the error while there is one and by the help text otherwise.
  return (
    <form
      className="grid gap-1.5"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        // The button is only aria-disabled, which stops neither a click nor the Enter key, so
        // blank text and a second attempt during a running one are held back here. The trimming is
        // only for the check: the address is sent as typed.
        if (address.trim() && !adding.isPending) adding.mutate({ address })
      }}
    >
      <label className="font-medium" htmlFor="extension-address">
        Add by address
      </label>
      <div className="flex gap-2">
        <Input
          aria-describedby="extension-address-help"
          aria-invalid={adding.isError}
          className="h-8 flex-1"
          id="extension-address"
          onChange={({ target }) => {
            setAddress(target.value)
            // An edit drops the last error, so the field is no longer marked invalid and the help
            // text returns.
            adding.reset()
          }}
          placeholder="https://chromewebstore.google.com/detail/…"
          spellCheck={false}
          value={address}
        />
        <Button aria-disabled={!address.trim() || adding.isPending} className="aria-disabled:opacity-50" size="sm" type="submit">
          {adding.isPending && <Spinner />}
          Add
        </Button>
      </div>
      {adding.isError ? (
        <p className="text-xs text-destructive-ink" id="extension-address-help" role="alert">
          Couldn’t add it. {adding.error.message}
        </p>
      ) : (
        <p className="text-xs text-muted-foreground" id="extension-address-help">
          The address of its page in the Chrome Web Store. You’re asked before anything is added.
        </p>
      )}
    </form>
  )
}
