/*
 * Collects a name and password for one waiting request and sends them under its id. Submitting
 * sends both fields as they are, even empty, while Cancel and Escape send null. The card has no
 * closed state of its own and stays until the request leaves the live list that PageAsks reads.
 */
import { useId, useState } from 'react'
import type { SignInRequest } from '../../../../../shared/browser/security.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { Button } from '../../../ui/button.tsx'
import { Input } from '../../../ui/input.tsx'
import { Label } from '../../../ui/label.tsx'
import { OverPage } from './over-page.tsx'

/** Asks for the user name and password that a page is waiting for. */
export function SignInAsk({ layer, place, request }: { layer: number; place: HTMLElement; request: SignInRequest }) {
  // The id ties the answer to this request, while targetId only tells OverPage which page the card
  // belongs to.
  const { id, proxy, realm, site, targetId, trustworthy } = request
  // What is typed is held in this component's state alone until it is sent. PageAsks keys the card
  // by request, so the next request starts with empty fields.
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')
  // A prefix of its own for each card keeps the labels tied to their own inputs when several pages
  // ask at once.
  const fields = useId()
  // Ignore an error: a request that is no longer waiting also disappears from the list.
  const answer = (credentials: { username: string; password: string } | null) =>
    void rpcClient.browser.answerSignIn.call({ id, credentials }).catch(() => {})
  // The site or proxy is named first, and the realm follows in quotes as its own words, left out
  // when empty. The name field has data-first, so the keyboard begins there.
  return (
    <OverPage
      label="Sign in"
      layer={layer}
      onCancel={() => answer(null)}
      onSubmit={() => answer({ username, password })}
      place={place}
      targetId={targetId}
    >
      <div className="grid gap-1">
        <h2 className="text-lg">Sign in</h2>
        <p className="text-base text-pretty wrap-anywhere text-soft-foreground">
          {proxy ? `The proxy ${site} asks you to sign in.` : `${site} asks for a name and a password.`}
          {realm && ` It says: “${realm}”`}
        </p>
        {!trustworthy && <p className="text-pretty text-warning-ink">Others on the network can read what you type here.</p>}
      </div>
      <div className="grid gap-3">
        <div className="grid gap-1.5">
          <Label htmlFor={`${fields}-name`}>Name</Label>
          <Input
            autoComplete="off"
            data-first
            id={`${fields}-name`}
            onChange={({ target }) => setUsername(target.value)}
            spellCheck={false}
            value={username}
          />
        </div>
        <div className="grid gap-1.5">
          <Label htmlFor={`${fields}-password`}>Password</Label>
          <Input
            autoComplete="off"
            id={`${fields}-password`}
            onChange={({ target }) => setPassword(target.value)}
            type="password"
            value={password}
          />
        </div>
      </div>
      <div className="flex justify-end gap-2">
        <Button onClick={() => answer(null)} size="sm" type="button" variant="outline">
          Cancel
        </Button>
        <Button size="sm" type="submit" variant="brand">
          Sign in
        </Button>
      </div>
    </OverPage>
  )
}
