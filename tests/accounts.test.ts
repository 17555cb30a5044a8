import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startIssuer } from '../main/providers/accounts/issuer.fixture.ts'
import { answerAsides, say, sizedWindow } from './app/chat-app.ts'
import { withKeyringAndBrowser } from './app/keyring-and-browser.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

test('a person signs in to their plan in the browser, uses it until it is exhausted, and signs out without leaving anything behind', async () => {
  const provider = await startProvider()
  const issuer = await startIssuer()
  onTestFinished(async () => {
    await provider.stop()
    await issuer.close()
  })
  answerAsides(provider)
  const isList = ({ path: asked }: { path: string }) => asked.includes('/models')
  provider.answerWhen(isList, { status: 200, body: { models: [{ slug: 'gpt-9-terra' }] } })
  issuer.setup.resource = `${provider.address}/v1`
  // The person approves at once, and their browser returns to the app.
  issuer.answer('/authorize', ({ query }) => {
    const back = new URL(query.get('redirect_uri') ?? '')
    back.search = new URLSearchParams(issuer.approve(new URL(`${issuer.url}/authorize?${query}`))).toString()
    return { status: 302, headers: { location: back.href } }
  })
  const home = mkdtempSync(path.join(tmpdir(), 'accounts-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const app = await startApp({ home, environment: { ...withKeyringAndBrowser(home), TESSELWICK_PLATFORM_API: issuer.url } })
  const window = await sizedWindow(app)

  await window.getByRole('button', { name: 'Continue with ChatGPT' }).click()
  await window.getByText('Connected your ChatGPT account').waitFor()
  await window.getByRole('textbox', { name: 'New chat' }).click()
  provider.answer('Three come.')
  await say(window, 'Who comes along?')
  const messages = window.getByRole('region', { name: 'Messages' })
  await messages.getByText('Three come.').waitFor()
  const secrets = provider.requests.map(({ headers }) => headers.authorization?.replace('Bearer ', ''))
  expect(new Set(secrets).size).toBe(1)

  const tomorrowNoon = new Date().setHours(36, 0, 0, 0)
  const resetsIn = Math.round((tomorrowNoon - Date.now()) / 1000)
  provider.answer({ status: 429, body: { error: { type: 'usage_limit_reached', message: 'Spent', resets_in_seconds: resetsIn } } })
  await say(window, 'And who stays?')
  await messages.getByText(/^I had to stop here\. Your ChatGPT plan is out of usage until tomorrow at/).waitFor()
  await window.locator('[data-slot=plan-account-note]').getByText('Your ChatGPT plan is out of usage until tomorrow').waitFor()

  // The app's own account, in addition to the other one.
  await window.getByRole('button', { name: 'Settings', exact: true }).click()
  const settings = window.getByRole('dialog')
  await settings.getByRole('button', { name: 'Account', exact: true }).click()
  await settings.getByRole('button', { name: 'Log in' }).click()
  await window.getByRole('button', { name: 'Continue with Google' }).click()
  await window.getByText('Signed in to Tesselwick').waitFor()
  await window.getByRole('button', { name: 'Settings', exact: true }).click()
  await settings.getByRole('button', { name: 'Account', exact: true }).click()
  await settings.getByText('robin@example.com').waitFor()
  await settings.getByRole('button', { name: 'Log out' }).click()
  await window.getByRole('alertdialog').getByRole('button', { name: 'Log out' }).click()
  await settings.getByText('You’re not logged in').waitFor()
  await expect.poll(() => issuer.sessions.size).toBe(0)

  await settings.getByRole('button', { name: 'Providers', exact: true }).click()
  await settings.getByRole('button', { name: 'More for robin@example.com' }).click()
  await window.getByRole('menuitem', { name: 'Sign out…' }).click()
  await window.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click()
  await settings.getByRole('button', { name: 'Continue with ChatGPT' }).waitFor()
  await expect.poll(() => issuer.live.size).toBe(0)

  await app.stop()
  const isTold = (text: string) => text.includes('secret-refresh') || secrets.some((secret) => secret && text.includes(secret))
  const telling = readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => path.join(parentPath, name))
    // The stand-in for closed files is empty, and nobody can open it.
    .filter((file) => statSync(file).size > 0 && isTold(readFileSync(file, 'latin1')))
  expect([isTold(app.said()), telling]).toEqual([false, []])
})
