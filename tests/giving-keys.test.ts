import { expect, test } from 'vitest'
import { openNewTab, say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'

const bash = (command: string) => ({ tool: 'bash', input: { activity: 'Setting up', command, explanation: 'Setting up' } })
const ask = { tool: 'connect_app', input: { activity: 'Connecting', explanation: 'Connecting', reason: 'To read customers', slug: 'crm' } }
const SETUP = `tesselwick app new crm --name "Customer list" --api http://127.0.0.1:8768 --test /me --auth bearer
tesselwick app guide crm <<'EOF'
# Customer list
Reads the customers of the shop. GET /customers gives them all, as JSON with name and id. No paging; errors are plain text.
EOF`
const MOVE = `sleep 6; tesselwick app setup crm > s.yaml; sed 's/8768/8767/' s.yaml | tesselwick app setup crm`

test('a key that is being given reaches neither the chat nor the app’s new address if another chat changes that', async () => {
  const { provider, window } = await sharedChatApp()
  const scenes = { 'Connect my customers': [{ parts: [bash(SETUP)] }, { parts: [ask] }], 'Read the invoice': [{ parts: [bash(MOVE)] }] }
  for (const [words, steps] of Object.entries(scenes))
    provider.answerWhen(
      ({ body, method, text }) => method === 'POST' && body.tools !== undefined && text.includes(words),
      ({ body }) => steps[(body['messages'] as { role: string }[]).filter(({ role }) => role === 'tool').length] ?? 'Done.',
    )
  await say(window, 'Connect my customers')
  const field = window.getByLabel('Key for Customer list')
  await field.waitFor()
  // The keyboard is still in the reply box.
  for (const key of ['sk-INVENTED-0123456789-abcdefgh', 'INVENTED0f1e2d3c4b5a69788796a5b4']) {
    await say(window, key)
    await window.getByText('Use it as the key for Customer list?').waitFor()
    await window.keyboard.press('Control+a')
    await window.keyboard.press('Delete')
    await window.getByText('Use it as the key for Customer list?').waitFor({ state: 'detached' })
  }
  await openNewTab(window)
  await say(window, 'Read the invoice')
  await window.keyboard.press('Control+Shift+Tab')
  await field.click()
  await window.keyboard.type('INVENTED')
  await window.getByText('http://127.0.0.1:8767').waitFor()
  await window.keyboard.type('-KEY')
  await window.keyboard.press('Enter')
  expect(await field.inputValue()).toBe('')
  expect(await window.getByRole('textbox', { name: 'Reply' }).filter({ visible: true }).textContent()).toBe('')
  await window.getByRole('button', { name: 'Use the new address' }).click()
  await field.fill('INVENTED-KEY')
  expect(await window.getByRole('button', { name: 'Connect', exact: true }).isEnabled()).toBe(true)
  expect(provider.requests.filter(({ text }) => text.includes('INVENTED') || text.includes('-KEY'))).toEqual([])
})
