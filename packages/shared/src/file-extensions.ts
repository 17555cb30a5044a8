/** What a Markdown file's name ends in, without the dot. */
export const MARKDOWN_EXTENSIONS = ['md', 'markdown', 'mdown', 'mkd', 'mdx'] as const

const PLAIN_TEXT = `abap ada astro bash bat c cc clj cljs cmake coffee cpp cs cxx dart diff docker dockerfile elm env erl ex exs
  fish fs fsx gd gleam glsl go gql graphql groovy h haml hbs hpp hs hx hxx ini java jl jsonc jsonl kt latex less lisp lock lua m
  makefile mdx ml ndjson nim nix objc pas patch perl php pl properties proto ps1 pug py r rb rs sass scala scheme scss sh sol sql
  styl svelte swift tcl tex toml vb vim vue yaml yml zig zsh`

/**
 * Media types of source code and text by extension (lower case, without the dot). Asked before any
 * general table, which takes "ts" for video and knows most of these not at all.
 */
export const CODE_EXTENSION_MIME_TYPES: Readonly<Partial<Record<string, string>>> = Object.assign(
  // Without a prototype, so that a file named "a.constructor" finds nothing.
  Object.create(null),
  Object.fromEntries(PLAIN_TEXT.split(/\s+/).map((extension) => [extension, 'text/plain'])),
  {
    cjs: 'text/javascript',
    js: 'text/javascript',
    mjs: 'text/javascript',
    cts: 'text/typescript',
    mts: 'text/typescript',
    ts: 'text/typescript',
    jsx: 'text/jsx',
    tsx: 'text/tsx',
    css: 'text/css',
    markdown: 'text/markdown',
    md: 'text/markdown',
    mdown: 'text/markdown',
    mkd: 'text/markdown',
    json: 'application/json',
    xml: 'application/xml',
    xhtml: 'application/xhtml+xml',
    rss: 'application/rss+xml',
    gml: 'application/gml+xml',
    kml: 'application/vnd.google-earth.kml+xml',
  },
)

/** What a file's name or path ends in after its last dot, in lower case; "" for a name without a dot. */
export const extensionOf = (name: string): string => (/\.([^./\\]+)$/.exec(name)?.[1] ?? '').toLowerCase()
