/*
 * Turns what an app still needs into a form or a set of buttons, and sends the person's answer to
 * the server. `appNeedOf` picks the need, and two tables map it to a title and to the component
 * that handles it. Each component runs its own mutation and keeps little state, because the next
 * step follows from the updated `app` that comes in as a prop: once the need changes, another
 * component takes over. The requests for a key, a site sign-in and a local program also carry the
 * origin that the app had on screen, so they refer to that setup.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useEffect, useState, type ReactNode } from 'react'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { useWindow } from '../../../common/tabs/context.ts'
import { SignIn } from '../sign-in/sign-in.tsx'
import { useWorkspaceApps } from '../use-apps.ts'
import { waitingLine } from '../waiting-line.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { NameOtherAccount, otherAccountsOf } from './name-other-account.tsx'
import { appNeedOf } from './needs.ts'
import { UnlockKeyring } from './unlock-keyring.tsx'

/** Asks the person for what an app needs before agents can use it. The panel must show everything that they agree to. */
export function ConnectPanel({ app }: { app: ListedApp }) {
  const need = appNeedOf(app)
  const { slug } = app
  const client = useQueryClient()
  // Runs when the panel appears and when it moves to another app, not on each change of the same
  // app.
  useEffect(() => {
    // The next sign-in may be to another account, so drop the app's earlier answers.
    client.removeQueries({ queryKey: rpcClient.apps.inspector.key({ input: { slug } }) })
  }, [client, slug])
  // Has to come after the hooks, which React requires in the same order on every render. An app
  // that needs nothing therefore still has its cached answers dropped.
  if (!need) return null
  return (
    <section aria-label={`Connect ${app.name}`} className="grid w-full max-w-120 gap-3 rounded-2xl bg-card p-4 shadow-sm">
      <h2 className="text-base font-medium">{TITLES[need](app)}</h2>
      <ConnectWay app={app} />
    </section>
  )
}

/** What the person has to do for the app, without a frame. `chatId` is the chat that asked for it. */
export function ConnectWay({ app, chatId }: WayProps) {
  // Works out the need again instead of taking it as a prop, so it can also be used without the
  // panel around it.
  const need = appNeedOf(app)
  if (!need) return null
  // The capital letter matters: JSX would treat a lowercase name as an HTML element.
  const Way = WAYS[need]
  // The key resets the form when the app's setup changes. Where the person pastes a secret, the field keeps the keyboard, and empties itself.
  return <Way app={app} chatId={chatId} key={need === 'key' ? app.slug : `${app.slug} ${app.credentialOrigin}`} />
}

/**
 * Typed by the possible needs, so a new need without a title doesn't compile.
 */
const TITLES: Record<NonNullable<ReturnType<typeof appNeedOf>>, (app: ListedApp) => string> = {
  approval: ({ name }) => `Run ${name} on this computer?`,
  key: ({ name }) => `Connect ${name} with a key`,
  keyring: () => 'This computer’s keyring is locked',
  'sign-in': ({ name }) => `Sign in to ${name}`,
  test: waitingLine,
  web: ({ name }) => `Sign in to ${name} on its site`,
}

/**
 * Must have an entry for each need that `appNeedOf` can return. The components get the same props,
 * and those for one type of app return null for the others.
 */
const WAYS = { approval: AllowServer, key: GiveKey, keyring: UnlockKeyring, 'sign-in': SignIn, test: TestAgain, web: SignInOnSite }

type WayProps = { app: ListedApp; chatId?: ChatId }

/** The error of this attempt, or else why the last one failed. */
function Trouble({ app, cause }: WayProps & { cause?: unknown }) {
  // An error from the current attempt wins over the stored one. If it has no readable reason, a
  // general sentence takes its place, so a failure is never silent.
  const words = cause ? reasonOf(cause) || `Couldn’t connect ${app.name}.` : lastTrouble(app)
  if (!words) return null
  return (
    <p className="text-sm wrap-anywhere text-destructive-ink" role="alert">
      {words}
    </p>
  )
}

/**
 * How the sign-in ended is checked before the status, so an expired one gets its own words even if
 * the status is `failed`. With `needs-key`, the stored trouble appears only if there is a
 * credential: a rejected key is explained, while an app that never had one shows no error.
 */
function lastTrouble({ connection, hasCredential, name, status }: ListedApp): string | undefined {
  if (connection?.ended === 'expired') return 'That sign-in timed out.'
  if (connection?.ended === 'refused') return `${name} won’t let this account connect directly.`
  if (status === 'failed') return connection?.trouble ?? `Couldn’t connect ${name}.`
  // A key or sign-in that is merely missing isn't an error.
  return status === 'needs-key' && hasCredential ? connection?.trouble : undefined
}

const Foot = ({ children }: { children: ReactNode }) => <div className="flex flex-wrap items-center gap-2">{children}</div>
const Told = ({ children }: { children: ReactNode }) => <p className="text-sm text-pretty text-muted-foreground">{children}</p>
const Place = ({ children }: { children: string }) => <span className="font-medium wrap-anywhere text-foreground">{children}</span>

/**
 * Takes a secret for one particular address. If the app's origin changes while the form is open,
 * the field is emptied and locked until the person accepts the new address, so a key pasted for
 * the old one isn't sent to the new one. `isOther` marks the form that replaces the buttons of
 * `TestAgain`.
 */
function GiveKey({ app, chatId, isOther = false }: WayProps & { isOther?: boolean }) {
  const { openPage } = useWindow()
  const [value, setValue] = useState('')
  // The field is emptied only on success, so after a failure the person can correct the key or
  // send it again.
  const saving = useMutation(rpcClient.apps.saveKey.mutationOptions({ onSuccess: () => setValue('') }))
  const keyPage = app.type === 'web' ? undefined : app.keyPage
  const { credentialOrigin: origin, name, slug } = app
  // The address that the person last agreed to. `useState` ignores later values of `origin`, and
  // that is what makes a change noticeable: if the form opened with A and the app now says B,
  // `isElsewhere` is true until the button stores B.
  const [readOrigin, setReadOrigin] = useState(origin)
  const isElsewhere = origin !== readOrigin
  // Setting state while rendering makes React render again before it shows anything, so the old
  // key doesn't appear next to the new address. The check of `value` ends the loop, because the
  // second pass finds it empty.
  if (isElsewhere && value) setValue('')
  return (
    <form
      className="grid gap-3"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself and reloading the page. Enter can
        // submit even while the new address awaits acceptance and there is no submit button; the
        // empty value then stops the request.
        event.preventDefault()
        if (value.trim() && !saving.isPending) saving.mutate({ chatId, origin, slug, value: value.trim() })
      }}
    >
      <Told>
        {isElsewhere && 'The app’s address has just changed. '}It’s kept in this computer’s keyring and sent only to <Place>{origin}</Place>
        . Agents use it without seeing it.
      </Told>
      <Input
        aria-label={`Key for ${name}`}
        autoComplete="off"
        // The button that asked for another key had the focus, and is gone now.
        autoFocus={isOther}
        onChange={({ target }) => setValue(target.value)}
        placeholder="Paste the key"
        // What is typed on goes nowhere until the person has read the new address.
        readOnly={isElsewhere}
        spellCheck={false}
        type="password"
        value={value}
      />
      <Trouble app={app} cause={saving.error} />
      <Foot>
        {isElsewhere ? (
          <Button onClick={() => setReadOrigin(origin)} size="sm" type="button">
            Use the new address
          </Button>
        ) : (
          <Button disabled={!value.trim() || saving.isPending} size="sm" variant="brand">
            {saving.isPending && <Spinner delay={0} />}
            {saving.isPending ? 'Testing' : 'Connect'}
          </Button>
        )}
        {keyPage && (
          <Button onClick={() => openPage(keyPage, { newTab: true })} size="sm" type="button" variant="ghost">
            Get a key
          </Button>
        )}
      </Foot>
    </form>
  )
}

/**
 * Relies on the person to say that they are signed in, since the sign-in happens on the site's own
 * page. The confirmation carries the origin along with the slug.
 */
function SignInOnSite({ app, chatId }: WayProps) {
  const { openPage } = useWindow()
  const confirming = useMutation(rpcClient.apps.confirmWebSignIn.mutationOptions())
  const apps = useWorkspaceApps()
  // Follows the hooks, whose order must not change, and narrows the type so that `signIn` can be
  // read below.
  if (app.type !== 'web') return null
  // While the list of apps is still loading there are no others, so the normal sign-in shows
  // first. If another account is found, the form for naming this one replaces it, because a
  // confirmation would otherwise leave open which account is meant.
  const others = otherAccountsOf(app, apps)
  if (others.length) return <NameOtherAccount app={app} others={others} />
  return (
    <>
      <Told>
        Agents use <Place>{URL.parse(app.signIn)?.host ?? app.signIn}</Place> in the built-in browser, with your own sign-in.
      </Told>
      <Trouble app={app} cause={confirming.error} />
      <Foot>
        <Button onClick={() => openPage(app.signIn, { newTab: true })} size="sm" type="button" variant="brand">
          Open {app.name}
        </Button>
        <WorkingButton
          isWorking={confirming.isPending}
          onClick={() => confirming.mutate({ chatId, origin: app.credentialOrigin, slug: app.slug })}
          size="sm"
          variant="outline"
        >
          I’m signed in
        </WorkingButton>
      </Foot>
    </>
  )
}

/**
 * Shows the command before it may run. The request sends back the same `runs` text that is
 * displayed, so the approval refers to what the person read and not just to the app's name.
 */
function AllowServer({ app, chatId }: WayProps) {
  const allowing = useMutation(rpcClient.apps.allowServer.mutationOptions())
  if (app.type !== 'mcp-local') return null
  const { credentialOrigin: origin, runs, slug } = app
  return (
    <>
      <Told>Agents reach it through a program that runs here with your permissions, so allow it only if you trust its maker:</Told>
      <code className="rounded-md bg-muted px-2.5 py-1.5 font-mono text-xs wrap-anywhere select-text">{runs}</code>
      <Trouble app={app} cause={allowing.error} />
      <Foot>
        <WorkingButton
          isWorking={allowing.isPending}
          onClick={() => allowing.mutate({ chatId, origin, runs, slug })}
          size="sm"
          variant="brand"
        >
          {allowing.isPending && <Spinner delay={0} />}
          {allowing.isPending ? 'Starting' : 'Allow'}
        </WorkingButton>
      </Foot>
    </>
  )
}

/**
 * Tests the existing setup again, or swaps itself for the key form. An app without a status gets
 * the label “Test” and the line explaining it; one with the status `stale` gets “Try again” and
 * the same line; a failed one shows its trouble instead of the line.
 */
function TestAgain({ app, chatId }: WayProps) {
  const testing = useMutation(rpcClient.apps.test.mutationOptions())
  const [isOtherKeyWanted, setIsOtherKeyWanted] = useState(false)
  // This choice is local state, so it is forgotten when `ConnectWay` remounts the component, for
  // example because the app's origin changed.
  if (isOtherKeyWanted) return <GiveKey app={app} chatId={chatId} isOther />
  return (
    <>
      {app.status !== 'failed' && <Told>A test tells whether agents can use it now.</Told>}
      <Trouble app={app} cause={testing.error} />
      <Foot>
        <WorkingButton isWorking={testing.isPending} onClick={() => testing.mutate({ slug: app.slug })} size="sm" variant="brand">
          {testing.isPending && <Spinner delay={0} />}
          {testing.isPending ? 'Testing' : app.status ? 'Try again' : 'Test'}
        </WorkingButton>
        {/* Always offered, because some services don't say that the key was the problem. */}
        {app.hasCredential && (
          <Button onClick={() => setIsOtherKeyWanted(true)} size="sm" type="button" variant="ghost">
            Use another key
          </Button>
        )}
      </Foot>
    </>
  )
}
