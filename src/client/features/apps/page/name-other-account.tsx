import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'

/**
 * The app with the account that the built-in browser would open in place of this one's. If there is one, the person has to say which account
 * they mean.
 */
export const otherAccountOf = (app: ListedApp, apps: readonly ListedApp[] = []): ListedApp | undefined =>
  app.type === 'web' && app.opensByAccount && !app.account
    ? apps.find(
        ({ service, slug, status, type }) => type === 'web' && status === 'connected' && service === app.service && slug !== app.slug,
      )
    : undefined

/** Asks for the email address of a further account, whose own address the app then opens. */
export function NameOtherAccount({ app: { name, slug }, other }: { app: ListedApp; other: ListedApp }) {
  const [account, setAccount] = useState('')
  const naming = useMutation(rpcClient.apps.nameAccount.mutationOptions())
  return (
    <form
      className="grid gap-3"
      onSubmit={(event) => {
        event.preventDefault()
        naming.mutate({ account: account.trim(), slug })
      }}
    >
      <p className="text-sm text-pretty text-muted-foreground">
        You already use {other.name} with one account. Which other one should agents use here?
      </p>
      <Input
        aria-label={`Email address of the other ${name} account`}
        onChange={({ target }) => setAccount(target.value)}
        placeholder="you@example.com"
        required
        type="email"
        value={account}
      />
      {naming.error && (
        <p className="text-sm text-destructive-ink" role="alert">
          {reasonOf(naming.error) || 'Couldn’t name this account.'}
        </p>
      )}
      <div>
        <Button disabled={!account.trim() || naming.isPending} size="sm" variant="brand">
          Continue
        </Button>
      </div>
    </form>
  )
}
