/*
 * Lets a developer pick a platform server in two steps: the select only records a pending choice,
 * and the form below it saves that choice. `pickServer` decides what is pending, `serverForOption`
 * turns it into the value to save, and the mutation's outcome decides whether the form closes. The
 * server in effect comes from a query, which is read again when the app did not relaunch.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { STAYED_OPEN } from '../../setup/destination/destination-words.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { SettingRow } from '../../../common/settings/settings-section.tsx'
import { serverOptionOf, pickServer, SERVER_OPTIONS, serverForOption, type Pick } from './server-choice.ts'

/** Chooses the platform server that this computer uses. Takes effect after a restart. */
export function PlatformApiServerSetting() {
  const { data: chosen, refetch } = useQuery(rpcClient.preferences.platformApiServer.queryOptions())
  // Without `pending` the form is hidden and the select shows the server in effect. The address is
  // kept separately, so Cancel can drop the choice and keep what was typed.
  const [pick, setPick] = useState<Pick>({ address: '' })
  // Until the query answers, this reads as the default option with an empty address.
  const current = { option: serverOptionOf(chosen?.server), baseUrl: chosen?.baseUrl ?? '' }
  const applying = useMutation(
    rpcClient.preferences.setPlatformApiServer.mutationOptions({
      onError: (cause) => toast.error('Couldn’t change the server', { cause }),
      onSuccess({ outcome }) {
        // The app is about to restart, so the form stays as it is.
        if (outcome === 'relaunching') return
        // Dropping `pending` closes the form and returns the select to `current`, which the
        // refetch then brings up to date.
        setPick({ address: '' })
        void refetch()
        if (outcome === 'unsupported') toast.info('Quit Tesselwick and open it again to use the server')
        else toast.info('The server wasn’t changed', { description: STAYED_OPEN })
      },
    }),
  )
  const { address, pending } = pick
  // Undefined if nothing is pending or the address is unusable, which disables the submit button.
  // The default option gives `{}`, which is truthy and can therefore be submitted.
  const stored = pending && serverForOption(pending, address)
  return (
    <>
      <SettingRow anchor="platform-server" help={current.baseUrl || 'This build talks to no server.'}>
        <Select onValueChange={(value) => setPick((before) => pickServer(value, current, before))} value={pending ?? current.option}>
          <SelectTrigger aria-label="Platform server" className="w-44" size="sm">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {SERVER_OPTIONS.map(({ label, value }) => (
              <SelectItem key={value} value={value}>
                {label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingRow>
      {pending && (
        <form
          className="flex flex-wrap items-center justify-end gap-2 px-3.5 py-2.5"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault()
            if (stored) applying.mutate(stored)
          }}
        >
          {pending === 'custom' && (
            <Input
              aria-label="Address"
              autoFocus
              className="h-8 min-w-36 flex-1"
              onChange={({ target }) => setPick({ address: target.value, pending })}
              placeholder="https://"
              value={address}
            />
          )}
          <Button onClick={() => setPick({ address })} size="sm" type="button" variant="outline">
            Cancel
          </Button>
          <Button disabled={!stored || applying.isPending} size="sm" type="submit">
            Restart and use it
          </Button>
        </form>
      )}
    </>
  )
}
