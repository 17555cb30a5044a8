import type { Plugin } from 'vite'

/** Returns why a built file of the window can't be shipped, or undefined if it can. */
export function whyNotShippable(fileName: string, code: string, modules: string[] = []): string | undefined {
  const node = modules.find((id) => /^node:|__vite-browser-external/.test(id))
  if (node) return `${fileName} holds something that needs Node.js (${node}); windows run without it`
  if (/\b(?:from|import)\s*\(?\s*["']node:/.test(code)) return `${fileName} imports a module of Node.js; windows run without it`
  if (code.includes('https://esm.sh/')) return `${fileName} would load from https://esm.sh/; the app brings all it needs`
  return undefined
}

/** The drawing canvas names its fonts relative to a public server. This builds them into the app, so that no server is asked. */
export const ownFonts: Plugin = {
  name: 'own-fonts',
  transform: {
    filter: { id: /node_modules[\\/]@excalidraw[\\/]excalidraw[\\/]/, code: 'https://esm.sh/' },
    handler: (code) => ({
      code: code
        .replace(/`https:\/\/esm\.sh\/\$\{[^]*?\}\/dist\/prod\/`/, 'location.origin')
        .replaceAll(/"\.\/fonts\/[^"]+\.woff2"/g, (file) => `new URL(${file}, import.meta.url).href`),
      map: null,
    }),
  },
}

/** Two libraries try to load a module of Node.js and do without it if that fails. In a window it always would. */
export const withoutNode: Plugin = {
  name: 'without-node',
  transform: {
    filter: { id: /node_modules[\\/](?:sax[\\/]lib|@embedpdf[\\/]models[\\/]dist)[\\/]/ },
    handler: (code) => ({ code: code.replaceAll(/\brequire\((["'])(?:crypto|stream)\1\)/g, '({})'), map: null }),
  },
}

/**
 * The Word viewer's stylesheet has rules for every editable field of the page, and its component draws all toasts of the window a second
 * time and answers the whole window's keys, such as Ctrl+K with a dialog for a link. This keeps all that inside the viewer, which needs
 * no keys to edit by.
 */
export const wordViewerInside: Plugin = {
  name: 'word-viewer-inside',
  enforce: 'pre',
  transform: {
    filter: { id: /node_modules[\\/]@eigenpal[\\/]docx-editor-react[\\/]/ },
    handler: (code, id) => ({
      code: id.includes('.css')
        ? code.replaceAll(/(^|[,{}])\s*(?=\[contenteditable=)/g, '$1.ep-root ')
        : code
            .replaceAll(/\bimport\s*\{\s*toast,\s*Toaster\s*\}\s*from\s*["']sonner["']/g, 'const toast = () => {}, Toaster = () => null')
            .replaceAll(/\bdocument(?=\.addEventListener\(\s*["']keydown["'])/g, 'new EventTarget()'),
      map: null,
    }),
  },
}

/** Fails a build of the window whose output would not work there. */
export const checkedOutput: Plugin = {
  name: 'checked-output',
  apply: 'build',
  generateBundle(_options, bundle) {
    for (const [fileName, file] of Object.entries(bundle)) {
      const fault = file.type === 'chunk' ? whyNotShippable(fileName, file.code, file.moduleIds) : undefined
      if (fault) this.error(fault)
    }
  },
}
