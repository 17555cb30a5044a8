/*
 * Wraps markup in a complete HTML document that carries its policy, colours and styles inline and
 * so needs no other file. `sheet` inserts the body as it is, so callers must escape plain text
 * beforehand, as `plainCode` does. The theme picks a set from `SHEET_COLORS`, which becomes custom
 * properties on the root, and the style rules refer to those, so one set of rules serves both
 * themes. The policy allows inline styles, which the sheet itself and the indents of numbered
 * lists depend on.
 */
import { escapeMarkup } from '@tesselwick/shared/escape-markup.ts'
import type { PictureTheme } from './render-picture.ts'

/** Blocks all scripts, and all files that aren't part of the document. A Markdown file can contain any HTML. */
export const documentPolicy = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">`

/**
 * Becomes the class of the body, so `.text`, `.code` and `.table` in the styles must keep these
 * names. Markdown uses the general rules.
 */
type SheetKind = 'markdown' | 'table' | 'text' | 'code'

/** Puts a file's content on a sheet in the theme's colors, as in the windows. */
export const sheet = (kind: SheetKind, body: string, theme: PictureTheme): string => `<!doctype html>
<html class="${theme}"><head><meta charset="utf-8">${documentPolicy}
<style>:root{color-scheme:${theme};${declarationsOf(SHEET_COLORS[theme])}}${SHEET_STYLE}${CODE_STYLE}</style></head>
<body class="${kind}">${body}</body></html>`

/**
 * An entry `muted` becomes `--muted:…;`, which the styles read as `var(--muted)`. Renaming a
 * colour means renaming it there too.
 */
const declarationsOf = (colors: Record<string, string>) =>
  Object.entries(colors)
    .map(([name, value]) => `--${name}:${value};`)
    .join('')

/**
 * Escaped, so that `<b>` in a file is seen as characters and not taken as markup.
 */
export const plainCode = (text: string): string => `<pre><code>${escapeMarkup(text)}</code></pre>`

/** The same colors as in the windows, under the same names. */
export const SHEET_COLORS: Record<PictureTheme, Record<string, string>> = {
  light: {
    background: 'oklch(0.993 0.002 72)',
    muted: 'oklch(0.962 0.006 72)',
    foreground: 'oklch(0.265 0.012 60)',
    'soft-foreground': 'oklch(0.39 0.012 65)',
    'muted-foreground': 'oklch(0.475 0.012 70)',
    border: 'oklch(0.35 0.03 62 / 13%)',
    'brand-ink': 'oklch(0.44 0.077 212)',
    'destructive-ink': 'oklch(0.5 0.17 27)',
    'code-keyword': 'oklch(0.46 0.13 335)',
    'code-string': 'oklch(0.46 0.095 150)',
    'code-number': 'oklch(0.49 0.12 45)',
    'code-function': 'oklch(0.47 0.11 255)',
    'code-type': 'oklch(0.46 0.077 210)',
    'code-deleted': 'oklch(0.945 0.026 25)',
  },
  dark: {
    background: 'oklch(0.222 0.006 58)',
    muted: 'oklch(0.268 0.007 58)',
    foreground: 'oklch(0.915 0.008 85)',
    'soft-foreground': 'oklch(0.82 0.009 85)',
    'muted-foreground': 'oklch(0.72 0.01 82)',
    border: 'oklch(0.95 0.02 75 / 11%)',
    'brand-ink': 'oklch(0.79 0.078 205)',
    'destructive-ink': 'oklch(0.775 0.115 24)',
    'code-keyword': 'oklch(0.8 0.095 335)',
    'code-string': 'oklch(0.81 0.09 150)',
    'code-number': 'oklch(0.81 0.095 60)',
    'code-function': 'oklch(0.8 0.08 250)',
    'code-type': 'oklch(0.81 0.07 205)',
    'code-deleted': 'oklch(0.32 0.052 25)',
  },
}

/**
 * Names fonts that may be installed, since the policy lets none be loaded, and ends with the
 * generic family for computers that have none of them.
 */
const CODE_FONT = 'ui-monospace,"SF Mono","Cascadia Mono","Segoe UI Mono",Menlo,Consolas,"Noto Sans Mono","DejaVu Sans Mono",monospace'

/**
 * Content that doesn't fit is cut at the edge, because a picture can't be scrolled. Images without
 * a `data:` source are hidden: the policy blocks them, and the browser would otherwise draw a mark
 * for a missing picture. Plain text keeps its line breaks but wraps, while code doesn't wrap.
 * Table cells stop at 18em and end in an ellipsis, so one long value can't push the other columns
 * out of the picture. The more specific `.code` and `.table` rules undo the spacing that the
 * general ones set.
 */
const SHEET_STYLE = `
*{box-sizing:border-box}
body{margin:0;padding:40px 44px;overflow:hidden;background:var(--background);color:var(--foreground);font:16px/1.6 system-ui,sans-serif;overflow-wrap:break-word}
body>:first-child{margin-top:0}
h1,h2,h3,h4,h5,h6{margin:1.4em 0 .5em;font-weight:600;line-height:1.35}
h1{font-size:1.7em}h2{font-size:1.35em}h3{font-size:1.15em}h4,h5,h6{font-size:1em}
p,ul,ol,blockquote,pre,table{margin:0 0 .8em}
ul,ol{padding-inline-start:1.5em}
li::marker{color:var(--muted-foreground)}
a{color:var(--brand-ink)}
.task-list-item{list-style:none;margin-inline-start:-1.4em}
img{max-width:100%}
img:not([src^="data:"]){display:none}
hr{border:0;border-top:1px solid var(--border);margin:1.6em 0}
blockquote{padding-inline-start:1em;border-inline-start:2px solid var(--border);color:var(--soft-foreground)}
code{font:.875em/1.55 ${CODE_FONT};background:var(--muted);border-radius:4px;padding:.1em .3em}
pre{padding:.75em 1em;background:var(--muted);border-radius:12px;overflow:hidden;white-space:pre;tab-size:2}
pre code{padding:0;background:none}
table{border-collapse:collapse;line-height:1.45;font-variant-numeric:tabular-nums}
th,td{padding:.4em .8em;border-bottom:1px solid var(--border);text-align:start;vertical-align:top}
th{font-weight:600}
.num{text-align:end}
.text{white-space:pre-wrap;tab-size:4}
.code,.table{padding:0}
.code pre{margin:0;padding:28px 32px;background:none}
.code code{font-size:14px}
.table table{min-width:100%;font-size:14px}
.table th{background:var(--muted)}
.table :is(th,td){max-width:18em;overflow:hidden;text-overflow:ellipsis;white-space:nowrap}
.front-matter{display:flex;align-items:center;gap:.6em;margin-bottom:1.6em;padding:.55em .9em;border:1px solid var(--border);border-radius:10px;font-size:.875em}
.front-matter .caret{width:.4em;height:.4em;border:solid var(--muted-foreground);border-width:0 1.5px 1.5px 0;transform:rotate(-45deg)}
.front-matter .title{flex:1;overflow:hidden;text-overflow:ellipsis;white-space:nowrap;font-weight:600}
.front-matter .count{color:var(--muted-foreground)}
`

/** The same as in the windows. */
const CODE_STYLE = `
.syntax-keyword{color:var(--code-keyword)}
.syntax-string{color:var(--code-string)}
.syntax-constant{color:var(--code-number)}
.syntax-comment{color:var(--muted-foreground)}
.syntax-function,.syntax-link{color:var(--code-function)}
.syntax-entity,.syntax-tag,.syntax-property{color:var(--code-type)}
.syntax-invalid{color:var(--destructive-ink)}
.syntax-deleted{background:var(--code-deleted)}
.syntax-heading,.syntax-strong{font-weight:600}
.syntax-emphasis{font-style:italic}
.syntax-strikethrough{text-decoration:line-through}
`
