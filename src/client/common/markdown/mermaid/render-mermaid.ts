import DOMPurify, { type Config } from 'dompurify'
import type { Mermaid, MermaidConfig } from 'mermaid'
import type { ResolvedTheme } from '../../base/initial-theme.ts'

let loading: Promise<Mermaid> | undefined

/** The renderer, once for the window. After a failure the next call tries again. */
function loadMermaid(): Promise<Mermaid> {
  loading ??= import('mermaid').then(
    (loaded) => loaded.default,
    (error: unknown) => {
      loading = undefined
      throw error
    },
  )
  return loading
}

/** Settings that a diagram's source can't override. It may change its looks, but not what it is allowed to do. */
const BASE_CONFIG = {
  startOnLoad: false,
  securityLevel: 'strict',
  theme: 'base',
  secure: [
    'secure',
    'securityLevel',
    'startOnLoad',
    'maxTextSize',
    'maxEdges',
    'theme',
    'themeCSS',
    'themeVariables',
    'fontFamily',
    'dompurifyConfig',
  ],
} satisfies MermaidConfig

let queue: Promise<unknown> = Promise.resolve()
let diagramCount = 0

/**
 * Renders a diagram as SVG. Resolves to undefined if its source is invalid. Diagrams are rendered one at a time, in the order of the calls.
 */
export async function renderMermaid({ code, theme }: { code: string; theme: ResolvedTheme }): Promise<string | undefined> {
  const mermaid = await loadMermaid()
  const drawing = queue.then(async () => {
    mermaid.initialize({ ...BASE_CONFIG, themeVariables: themeVariables(theme) })
    if (!(await mermaid.parse(code, { suppressErrors: true }))) return undefined
    const { svg } = await mermaid.render(`mermaid-diagram-${++diagramCount}`, code)
    return inertSvg(svg)
  })
  queue = drawing.catch(() => {})
  return drawing
}

/** The window's colours for the renderer. They must be opaque, because it calculates with them. */
function themeVariables(theme: ResolvedTheme) {
  const style = getComputedStyle(document.documentElement)
  const value = (name: string) => style.getPropertyValue(name).trim()
  const isDark = theme === 'dark'
  return {
    darkMode: isDark,
    fontFamily: value('--font-sans') || value('--font-ui'),
    mainBkg: value('--card'),
    primaryColor: value('--card'),
    background: value('--background'),
    edgeLabelBackground: value('--background'),
    tertiaryColor: value('--background'),
    textColor: value('--foreground'),
    primaryTextColor: value('--foreground'),
    primaryBorderColor: value(isDark ? '--gray-700' : '--gray-300'),
    nodeBorder: value(isDark ? '--gray-600' : '--gray-300'),
    lineColor: value(isDark ? '--gray-400' : '--gray-500'),
    secondaryColor: value(isDark ? '--gray-700' : '--gray-100'),
  }
}

const purify = DOMPurify()
purify.addHook('uponSanitizeAttribute', (_node, attribute) => {
  // Only references within the drawing are allowed.
  if (/^(?:xlink:)?href$/i.test(attribute.attrName) && !attribute.attrValue.startsWith('#')) attribute.keepAttr = false
  if (fetches(attribute.attrValue)) attribute.keepAttr = false
})
purify.addHook('uponSanitizeElement', (node, { tagName }) => {
  if (tagName === 'style' && fetches(node.textContent ?? '')) node.textContent = ''
  if (!(node instanceof SVGSVGElement && node.role)) return
  // The diagram's source may have set a title already.
  if (!node.hasAttribute('aria-labelledby')) node.setAttribute('aria-label', 'Diagram')
  node.style.minWidth = `${Number.parseFloat(node.style.maxWidth) * LEAST_SCALE}px`
})
/** A diagram is made to fit its column, unless nobody could read it then. Such a large one scrolls instead. */
const LEAST_SCALE = 0.4

/** Whether styles would load something. Backslashes count too, because they can hide a name from this check but not from the browser. */
const fetches = (styles: string): boolean => /url\s*\((?!\s*["']?#)|image-set|@import|\\/i.test(styles)

/**
 * Removes everything from a drawing that could run code or load something. Links are reduced to their text, because they would navigate the
 * window away.
 */
function inertSvg(svg: string): string {
  const { trustedTypes } = globalThis as { trustedTypes?: { defaultPolicy?: Config['TRUSTED_TYPES_POLICY'] } }
  return purify.sanitize(svg, {
    // A second sanitizer isn't allowed to create its own policy, so it shares the default one.
    ...(trustedTypes?.defaultPolicy && { TRUSTED_TYPES_POLICY: trustedTypes.defaultPolicy }),
    ADD_TAGS: ['foreignobject'],
    ADD_ATTR: ['dominant-baseline'],
    HTML_INTEGRATION_POINTS: { foreignobject: true },
    FORBID_TAGS: ['a', 'audio', 'feimage', 'form', 'image', 'img', 'input', 'picture', 'source', 'video'],
  })
}
