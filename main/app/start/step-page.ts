import { APP_NAME } from '../launch/build.ts'

/** Precedes an action's name in the address of its button. The window that shows the page catches these addresses. */
const ACTION_SCHEME = 'tesselwick-step:'

/** These texts are HTML, so escape any text from elsewhere. */
type StepView = {
  title: string
  body: string[]
  /** In percent. */
  progress?: number
  buttons: { label: string; action: string; primary?: boolean }[]
}

const STYLE = `
:root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif }
body { display: flex; flex-direction: column; box-sizing: border-box; min-height: 100vh; margin: 0; padding: 24px; user-select: none }
h1 { margin: 0 0 8px; font-size: 17px }
p { margin: 0 0 8px; opacity: .7 }
code { font-family: ui-monospace, monospace; overflow-wrap: anywhere; user-select: text }
.bar { height: 4px; margin: 8px 0; border-radius: 2px; background: color-mix(in srgb, currentColor 15%, transparent); overflow: hidden }
.bar div { height: 100%; background: currentColor }
footer { display: flex; justify-content: end; gap: 8px; margin-top: auto; padding-top: 16px }
footer:empty { display: none }
a { padding: 4px 14px; border: 1px solid color-mix(in srgb, currentColor 25%, transparent); border-radius: 6px; color: inherit; text-decoration: none }
a.primary { background: CanvasText; color: Canvas }`

/** Returns the page for a small window that the main process draws itself. It runs no script and loads nothing. */
export function stepPage({ title, body, progress, buttons }: StepView): string {
  const filled = progress === undefined ? undefined : Math.min(100, Math.max(0, progress)).toFixed(1)
  const links = buttons.map(
    ({ label, action, primary }) => `<a href="${ACTION_SCHEME}${action}"${primary ? ' class="primary"' : ''}>${label}</a>`,
  )
  return `<!doctype html>
<html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${APP_NAME}</title><style>${STYLE}</style></head>
<body><h1>${title}</h1>${body.map((line) => `<p>${line}</p>`).join('')}${
    filled === undefined ? '' : `<div class="bar"><div style="width: ${filled}%"></div></div>`
  }<footer>${links.join('')}</footer></body></html>`
}
