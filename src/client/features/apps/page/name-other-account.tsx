import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'

/**
 * The connected apps for other accounts of the same website. The built-in browser would open one of these in place of this app's account, so
 * the person has to say which one they mean.
 */
export const otherAccountsOf = (app: ListedApp, apps: readonly ListedApp[] = []): ListedApp[] =>
  app.type === 'web' && app.opensByAccount && !app.account
    ? apps.filter(
        ({ service, slug, status, type }) => type === 'web' && status === 'connected' && service === app.service && slug !== app.slug,
      )
    : []

/** Asks for the email address of a further account, whose own address the app then opens. */
export function NameOtherAccount({ app: { name, slug }, others }: { app: ListedApp; others: readonly ListedApp[] }) {
  const [account, setAccount] = useState('')
  const asTyped = account.trim().toLowerCase()
  const isUsed = others.some((other) => other.account?.toLowerCase() === asTyped)
  const naming = useMutation(rpcClient.apps.nameAccount.mutationOptions())
  return (
    <form
      className="grid gap-3"
      onSubmit={(event) => {
        event.preventDefault()
        if (!isUsed) naming.mutate({ account: account.trim(), slug })
      }}
    >
      <p className="text-sm text-pretty text-muted-foreground">
        You already use {others[0]?.name}. Which other account should agents use here?
      </p>
      <Input
        aria-label={`Email address of the other ${name} account`}
        onChange={({ target }) => setAccount(target.value)}
        placeholder="you@example.com"
        required
        type="email"
        value={account}
      />
      {(isUsed || naming.error) && (
        <p className="text-sm text-destructive-ink" role="alert">
          {isUsed ? 'Agents use this account already.' : reasonOf(naming.error) || 'Couldn’t name this account.'}
        </p>
      )}
      <div>
        <Button disabled={!asTyped || isUsed || naming.isPending} size="sm" variant="brand">
          Continue
        </Button>
      </div>
    </form>
  )
}
