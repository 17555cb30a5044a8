const [CTRL, META, SHIFT] = [2, 4, 8]
const [INSERT, V] = [45, 86]

type Params = { type?: string; button?: string; commands?: string[]; key?: string; modifiers?: number; windowsVirtualKeyCode?: number }

/**
 * Refuses an agent's input that would paste. The page, and so the agent, would get what the person last copied in any program, such as a
 * password. On Linux, the middle mouse button pastes what they last selected.
 */
export function refusePasting(params: object, platform: NodeJS.Platform = process.platform): void {
  const { button, commands = [], key = '', modifiers = 0, type, windowsVirtualKeyCode: code } = params as Params
  if (button === 'middle' && platform === 'linux')
    throw new Error('The middle button would paste what the user has selected. Open a link in a new tab with `click --new-tab`.')
  if (type === 'keyUp') return
  const isShortcut =
    (modifiers & (CTRL | META) && (code === V || key.toLowerCase() === 'v')) || (modifiers & SHIFT && (code === INSERT || key === 'Insert'))
  if (isShortcut || commands.some((command) => /paste/i.test(command)))
    throw new Error('The clipboard is the user’s. Put text into the page with `fill` or `keyboard inserttext`.')
}
