import type { Page } from 'playwright-core'

const CONTROLS =
  /^(button|checkbox|combobox|graphics-document|image|link|menuitem|progressbar|radio|radiogroup|searchbox|switch|tab|textbox)$/

/** Finds controls that a screen reader couldn't name. `count` is how many were checked. */
export async function unnamedControls(page: Page): Promise<{ count: number; unnamed: string[] }> {
  const session = await page.context().newCDPSession(page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  const controls = nodes.filter((node) => !node.ignored && CONTROLS.test(String(node.role?.value)))
  const unnamed = controls.filter((node) => !node.name?.value).map((node) => `${node.role?.value} ${node.backendDOMNodeId}`)
  return { count: controls.length, unnamed }
}
