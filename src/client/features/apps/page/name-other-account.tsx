import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'

/**
 * Whether the person has to say which account of a website they mean. The built-in browser is signed in to another one already, and would
 * open that.
 */
export const needsAccountName = (app: ListedApp, apps: readonly ListedApp[] = []): boolean =>
  app.type === 'web' &&
  app.opensByAccount &&
  !app.account &&
  apps.some(({ service, slug, status, type }) => type === 'web' && status === 'connected' && service === app.service && slug !== app.slug)

/** Asks for the email address of a further account, whose own address the app then opens. */
export function NameOtherAccount({ app: { name, slug } }: { app: ListedApp }) {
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
        You already use {name} with one account. Which other one should agents use here?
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
