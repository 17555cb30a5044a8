import { bySingleExtension, extensionsOfTypes } from '@tesselwick/shared/file-extensions.ts'

/** Names from file extensions and code blocks that no grammar has, with the grammar to use for each. */
export const ALIASES: Readonly<Record<string, string>> = {
  console: 'shell',
  docker: 'dockerfile',
  fish: 'shell',
  jsonc: 'json',
  matlab: 'octave',
  mdx: 'markdown',
  shellscript: 'shell',
  vb: 'vb.net',
}

/** Names that stand for plain text. */
export const PLAIN_TEXT: ReadonlySet<string> = new Set(['plain', 'plaintext', 'text', 'txt'])

/** The language of a file by its extension. */
export const EXTENSION_MAP: ReadonlyMap<string, string> = new Map([
  ...extensionsOfTypes('code').map((extension) => [extension, extension] as const),
  ...bySingleExtension(({ languages }) => languages),
])

/** The names of languages that aren't simply their id with a capital first letter. */
const LANGUAGE_NAMES: Readonly<Record<string, string>> = {
  bash: 'Shell',
  c: 'C',
  cmake: 'CMake',
  coffee: 'CoffeeScript',
  cpp: 'C++',
  csharp: 'C#',
  css: 'CSS',
  csv: 'CSV',
  fsharp: 'F#',
  gdscript: 'GDScript',
  glsl: 'GLSL',
  graphql: 'GraphQL',
  html: 'HTML',
  ini: 'INI',
  javascript: 'JavaScript',
  json: 'JSON',
  jsonc: 'JSONC',
  jsx: 'JSX',
  latex: 'LaTeX',
  matlab: 'MATLAB',
  mdx: 'MDX',
  'objective-c': 'Objective-C',
  objective_c: 'Objective-C',
  ocaml: 'OCaml',
  php: 'PHP',
  plaintext: 'Text',
  postcss: 'PostCSS',
  powershell: 'PowerShell',
  proto: 'Protocol Buffers',
  r: 'R',
  scss: 'SCSS',
  sql: 'SQL',
  toml: 'TOML',
  tsx: 'TSX',
  typescript: 'TypeScript',
  vb: 'Visual Basic',
  wasm: 'WebAssembly',
  xml: 'XML',
  yaml: 'YAML',
}

/** Returns the name to show for a language id or a file extension. */
export function languageName(language: string): string {
  const id = EXTENSION_MAP.get(language) ?? language
  return Object.hasOwn(LANGUAGE_NAMES, id) ? LANGUAGE_NAMES[id] : id.charAt(0).toUpperCase() + id.slice(1)
}

/** Returns the language id for a file's name or path. Names such as "Makefile" and ".env" count as their own extension. */
export function getLanguageFromFilePath(path: string): string | undefined {
  const name = path.split(/[/\\]/).at(-1) ?? ''
  return EXTENSION_MAP.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase())
}
