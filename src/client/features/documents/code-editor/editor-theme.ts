import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { lineDirections } from './line-directions.ts'

const code = { fontFamily: 'var(--font-code)', fontSize: '14px', lineHeight: '20px' }
const selection = { backgroundColor: 'var(--selection) !important' }

/** How the editor of code and text looks. */
export const ostrelEditorTheme: Extension = EditorView.theme({
  '&': { color: 'var(--foreground)', height: '100%' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { ...code, overflow: 'auto' },
  '.cm-content': { caretColor: 'var(--foreground)', padding: '12px 0' },
  '.cm-line': { padding: '0 16px' },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--foreground)', borderLeftWidth: '1.5px' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': selection,
  '.cm-content ::selection, .cm-line::selection': selection,
  '.cm-gutters': { backgroundColor: 'var(--background)', border: 'none', color: 'var(--muted-foreground)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '5ch', padding: '0 0 0 2ch', opacity: '0.7' },
  '.cm-lineNumbers .cm-activeLineGutter': { opacity: '1' },
  '.cm-activeLineGutter': { backgroundColor: 'transparent' },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: 'var(--accent)', color: 'inherit', borderRadius: '2px' },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: 'transparent', color: 'inherit' },
  '.cm-specialChar': { color: 'var(--destructive-ink)' },
  '.cm-panels': { backgroundColor: 'transparent', color: 'inherit', zIndex: '20' },
  '.cm-panels.cm-panels-top': { position: 'absolute', insetBlockStart: '8px', insetInline: 'auto 8px', border: 'none' },
  '.cm-selectionMatch': { backgroundColor: 'var(--accent)', borderRadius: '2px' },
  '.cm-searchMatch': { backgroundColor: 'rgb(234 179 8 / 0.3)', borderRadius: '2px' },
  '.cm-searchMatch-selected': { backgroundColor: 'rgb(234 179 8 / 0.65)' },
  '.cm-tooltip': {
    backgroundColor: 'var(--popover)',
    border: 'none',
    borderRadius: 'var(--corner-xl)',
    boxShadow: 'var(--elevation-md)',
    padding: '4px',
    zIndex: '60',
  },
  '.cm-lit-line': { animation: 'cm-lit-line 2s ease-out' },
  '@keyframes cm-lit-line': {
    '0%, 40%': { backgroundColor: 'var(--brand-soft)' },
    '100%': { backgroundColor: 'transparent' },
  },
})

/** Plain text looks the same as where it is read-only. */
export const proseTheme: Extension = [
  lineDirections,
  EditorView.theme({
    '.cm-scroller': { fontFamily: 'var(--font-sans)', fontSize: '14px', lineHeight: '22px' },
    '.cm-content': { padding: '24px 0' },
    '.cm-line': { padding: '0 32px' },
  }),
]
