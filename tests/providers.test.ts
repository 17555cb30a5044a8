/*
 * Follows one chat through the loss of its provider, in the running app. A refused request leads
 * from the failed reply to the provider settings, where another address is entered and the reply
 * is tried again. Then the provider is removed, and the chat has to say that its model is gone and
 * offer to add a provider. The steps build on each other, so their order matters.
 */
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, connectProvider, say, startChatApp } from './app/chat-app.ts'
import { startProvider } from './provider/start-provider.ts'

test('a provider that refuses is mended from the failed reply, and what becomes of a chat without one is said where it is written', async () => {
  const { provider, window } = await startChatApp()
  await connectProvider(window, provider)
  const messages = window.getByRole('region', { name: 'Messages' })
  provider.answer({ status: 401, body: { error: { message: 'Who are you?' } } })
  await say(window, 'Who comes along?')
  await messages.getByText('“Who are you?”').waitFor()

  const other = await startProvider()
  // Registered right after the start, so that the second provider is also stopped if a later step
  // fails.
  onTestFinished(() => other.stop())
  answerAsides(other)
  await messages.getByRole('button', { name: 'Open provider settings' }).click()
  const providers = window.getByRole('dialog', { name: 'Providers' })
  await providers.getByLabel('Base URL').fill(`${other.address}/v1`)
  await window.keyboard.press('Enter')
  await providers.getByText('It works').waitFor()
  await providers.getByRole('button', { name: 'Close' }).click()
  // This test gives the text only to the second provider, so seeing it after "Try again" shows
  // that the new address is used.
  other.answer('Three come.')
  await messages.getByRole('button', { name: 'Try again' }).click()
  await messages.getByText('Three come.').waitFor()

  await window.getByRole('button', { name: 'Settings', exact: true }).click()
  await window.getByRole('dialog').getByRole('button', { name: 'Providers', exact: true }).click()
  await providers.getByRole('button', { name: 'More for Ollama' }).click()
  await window.getByRole('menuitem', { name: 'Remove…' }).click()
  await window.getByRole('button', { name: 'Remove', exact: true }).click()
  await providers.getByText('No provider is connected yet.').waitFor()
  await providers.getByRole('button', { name: 'Close' }).click()
  await window.getByText('Ollama isn’t connected anymore, so Model Large isn’t available').waitFor()
  // `count` doesn't wait. The message above has to be visible first, and the button must be there
  // exactly once.
  expect(await window.getByRole('button', { name: 'Add a provider' }).count()).toBe(1)
})
