/**
 * What is known about a kind of file. Extensions are in lower case, without the dot and separated by spaces. `further` lists extensions
 * that differ from the rest of their kind in a few facts; all other facts of the kind hold for them too.
 */
export type FileFacts = {
  /**
   * Split it at any run of white space, not at single blanks: the list of `code` goes over two
   * lines, so a line break and several blanks stand between `hxx` and `jl`. An extension whose
   * facts differ stands in an entry of `further` instead of here, not in both: the row `xlsx`
   * lists only `xlsm` itself, and has `xlsx` in `further`. `iwork` has no extensions on its row,
   * since each of its three differs from the others, and an entry that has only `names` leaves
   * them out.
   */
  extensions?: string
  /** Whole names that say more than their extension. */
  names?: string
  /** The name on cards. `listedAs` is the one in Files. */
  label?: string
  /**
   * Where both names are given, they may differ: `xlsx` is an “Excel spreadsheet” on cards and an
   * “Excel workbook” in Files. `code` has only a label on its row, and its entries add names such
   * as “Style sheet”. The entry for `db3` writes `undefined` out, which isn't the same as leaving
   * the key away: when an entry is spread over its row, a missing key lets the row's “Database”
   * through, while a key with `undefined` replaces it. The type allows this only as long as
   * `exactOptionalPropertyTypes` is off.
   */
  listedAs?: string
  /** Shown as a configuration file. */
  isConfiguration?: true
  /** The group in Files, where the media type doesn't decide it. */
  group?: 'Archives' | 'Developer' | 'Documents' | 'Presentations' | 'Spreadsheets'
  icon?: IconFamily
  /** How the app draws a thumbnail. `system` and `system-text` use the thumbnails of the system's own file manager. */
  picture?: 'page' | 'picture' | 'markdown' | 'code' | 'table' | 'text' | 'system' | 'system-text'
  /** The gallery shows the whole file. */
  hasPreview?: true
  /** What readers see of a file that an agent has written. */
  shows?: 'page' | 'picture' | 'words'
  /** How the file can be shown other than as text. */
  richView?: 'document' | 'drawing' | 'image' | 'notebook' | 'page' | 'table'
  /** Browsers can show or play it only on some systems. */
  isTried?: true
}
/**
 * What is added here belongs to a whole row and can't differ within it, because the entries of
 * `further` are plain `FileFacts`: a `viewer` in such an entry doesn't compile. An extension that
 * needs another viewer therefore needs another row. `json` is an entry of `code`, but `jsonl` is
 * in a row of its own with the viewer `jsonl`. A row may go without a viewer, as `parquet`,
 * `photoshop` and `unknown` do. The tables lead from a media type or language to extensions, so a
 * lookup by extension has to turn them round.
 */
export type KindOfFile = FileFacts & {
  /** The viewer that opens it in a window, by its name in the windows' table of viewers. */
  viewer?: string
  /** Media types, each with its extensions. A general table has the rest. */
  mimeTypes?: Readonly<Record<string, string>>
  /** Language ids, each with its extensions. */
  languages?: Readonly<Record<string, string>>
  /** The language of its text, where the extension doesn't say. */
  writtenIn?: string
  /** For video formats that may contain only sound: the media types of such files. */
  soundTypes?: Readonly<Record<string, string>>
  /**
   * An entry states only what differs. `xlsx` keeps the label, group, icon and viewer of its row
   * and adds `picture` and `hasPreview`, which `xlsm` on the row itself doesn't get. Put a fact on
   * the row only if it holds for everything in it: the flags have the type `true`, so an entry
   * can't answer with `false`, only with `undefined`. In `image`, `hasPreview` therefore stands in
   * single entries: `png` has it, `heic` and `bmp` don't. Entries can't have a `further` of their
   * own.
   */
  further?: readonly FileFacts[]
}

/**
 * A closed set: `satisfies` below checks the rows and their entries against it, so a misspelled
 * icon, or one that is removed here while still in use, fails to compile. Families don't follow
 * the kinds. Several kinds share one, as `csv`, `parquet` and `xlsx` share `table`, and one kind
 * may use several, as `code` does with `bash`, `docker`, `python` and `json`. Nor do they decide
 * how a file opens: `ipynb` has the icon `python` and the viewer `notebook`, while `xls` has
 * `table` and no viewer.
 */
export type IconFamily =
  | 'audio'
  | 'bash'
  | 'code'
  | 'database'
  | 'docker'
  | 'document'
  | 'file'
  | 'font'
  | 'html'
  | 'image'
  | 'json'
  | 'markdown'
  | 'pdf'
  | 'python'
  | 'slides'
  | 'svg'
  | 'table'
  | 'text'
  | 'video'
  | 'zip'

/**
 * The common beginning of the media types of `docx`, `pptx` and `xlsx`. It has no dot at its end,
 * so the keys that use it add one: with `.spreadsheetml.sheet` it becomes
 * `application/vnd.openxmlformats-officedocument.spreadsheetml.sheet`. These keys are computed
 * while `KINDS_OF_FILE` is created, so this constant and the next must be declared before it, or
 * the module throws as it loads. The type checker doesn't notice a slip in the text, since
 * `mimeTypes` takes any string as a key.
 */
const OFFICE = 'application/vnd.openxmlformats-officedocument'
/**
 * Used by the row `unknown` alone, which appends `.text`, `.spreadsheet` and `.presentation` for
 * `odt`, `ods` and `odp`. The first becomes `application/vnd.oasis.opendocument.text`. These files
 * have a media type, and their entries in `further` give them a label, a group, an icon and a
 * thumbnail, but no window opens them, as their row has no viewer. A viewer for one of them can't
 * be added to its entry. It needs another row, to which the entry's facts then move.
 */
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument'

/** All kinds of files, one row each. `file-extensions.ts` makes the lookup tables of windows and the main process from these. */
export const KINDS_OF_FILE = {
  archive: { extensions: 'zip', label: 'ZIP archive', listedAs: 'ZIP archive', group: 'Archives', icon: 'zip', viewer: 'archive' },
  audio: {
    extensions: 'aac flac m4a mp3 oga ogg opus wav weba',
    label: 'Audio',
    icon: 'audio',
    viewer: 'audio',
    mimeTypes: { 'audio/mp4': 'm4a', 'audio/ogg': 'ogg', 'audio/wav': 'wav', 'audio/x-aiff': 'aif aiff', 'audio/x-flac': 'flac' },
    further: [{ extensions: 'aif aiff amr caf mid midi wma', isTried: true }],
  },
  code: {
    extensions: `abap ada astro clj cljs cmake coffee cxx dart elm erl ex exs fs fsx gd gleam glsl gml gql graphql groovy haml hbs hs hx hxx
      jl kml latex lisp m ml nim nix objc pas perl pl proto pug r rss sass scala scheme sol styl svelte tcl tex vb vim vue zig`,
    label: 'Code',
    icon: 'code',
    viewer: 'code',
    mimeTypes: {
      'application/gml+xml': 'gml',
      'application/json': 'json',
      'application/rss+xml': 'rss',
      'application/vnd.google-earth.kml+xml': 'kml',
      'application/xhtml+xml': 'xhtml',
      'application/xml': 'xml',
      'text/css': 'css',
      'text/javascript': 'cjs js mjs',
      'text/jsx': 'jsx',
      'text/tsx': 'tsx',
      'text/typescript': 'cts mts ts',
    },
    // For every other extension, the language has the same name.
    languages: {
      bash: 'env sh zsh',
      c: 'h',
      clojure: 'clj cljs',
      cpp: 'cc cxx hpp hxx',
      csharp: 'cs',
      diff: 'patch',
      elixir: 'ex exs',
      erlang: 'erl',
      fsharp: 'fs fsx',
      gdscript: 'gd',
      graphql: 'gql',
      handlebars: 'hbs',
      haskell: 'hs',
      haxe: 'hx',
      html: 'xhtml',
      ini: 'properties',
      javascript: 'cjs js mjs',
      json: 'lock',
      julia: 'jl',
      kotlin: 'kt',
      latex: 'tex',
      matlab: 'm',
      'objective-c': 'objc',
      ocaml: 'ml',
      pascal: 'pas',
      perl: 'pl',
      powershell: 'ps1',
      python: 'py',
      ruby: 'rb',
      rust: 'rs',
      solidity: 'sol',
      stylus: 'styl',
      typescript: 'cts mts ts',
      xml: 'gml kml rss',
      yaml: 'yml',
    },
    further: [
      {
        extensions: 'c cc cpp cs go h hpp java kt lua php rb rs sql swift',
        listedAs: 'Source code',
        group: 'Developer',
        picture: 'code',
      },
      { extensions: 'js jsx mjs', listedAs: 'JavaScript source', group: 'Developer', picture: 'code' },
      { extensions: 'cjs', listedAs: 'JavaScript source', group: 'Developer' },
      { extensions: 'ts tsx', listedAs: 'TypeScript source', group: 'Developer', picture: 'code' },
      { extensions: 'cts mts', listedAs: 'TypeScript source' },
      { extensions: 'css scss', listedAs: 'Style sheet', group: 'Developer', picture: 'code' },
      { extensions: 'less', listedAs: 'Style sheet', group: 'Developer' },
      { extensions: 'py', listedAs: 'Python script', group: 'Developer', icon: 'python', picture: 'code' },
      { extensions: 'sh zsh', listedAs: 'Shell script', group: 'Developer', icon: 'bash', picture: 'code' },
      { extensions: 'bash', listedAs: 'Shell script', icon: 'bash' },
      { extensions: 'bat fish makefile ps1', names: 'gnumakefile justfile makefile', icon: 'bash' },
      { extensions: 'docker dockerfile', names: 'containerfile dockerfile', icon: 'docker' },
      { extensions: 'json', listedAs: 'JSON document', group: 'Developer', icon: 'json', picture: 'code' },
      { extensions: 'jsonc', icon: 'json' },
      { extensions: 'xml', group: 'Developer', picture: 'code' },
      { extensions: 'xhtml', icon: 'html', shows: 'page' },
      { extensions: 'diff patch', icon: 'text' },
      { extensions: 'yaml yml', isConfiguration: true, listedAs: 'YAML document', group: 'Developer', picture: 'code' },
      { extensions: 'toml', isConfiguration: true, group: 'Developer', icon: 'text', picture: 'code' },
      { extensions: 'ini', isConfiguration: true, picture: 'code' },
      { extensions: 'env', isConfiguration: true },
      { extensions: 'lock properties', isConfiguration: true, icon: 'text' },
      {
        names: `.bashrc .dockerignore .editorconfig .env .gitattributes .gitignore .npmrc .profile .zshrc brewfile cmakelists.txt gemfile
          jenkinsfile procfile rakefile vagrantfile`,
        icon: undefined,
      },
    ],
  },
  csv: {
    extensions: 'csv tsv',
    label: 'CSV data',
    listedAs: 'CSV document',
    group: 'Spreadsheets',
    icon: 'table',
    viewer: 'csv',
    richView: 'table',
    picture: 'table',
    shows: 'picture',
    mimeTypes: { 'text/tab-separated-values': 'tsv' },
    languages: { csv: 'csv' },
  },
  docx: {
    extensions: 'docx',
    label: 'Word document',
    listedAs: 'Word document',
    group: 'Documents',
    icon: 'document',
    viewer: 'docx',
    picture: 'system-text',
    hasPreview: true,
    mimeTypes: { [`${OFFICE}.wordprocessingml.document`]: 'docx' },
  },
  excalidraw: {
    extensions: 'excalidraw',
    label: 'Excalidraw drawing',
    icon: 'image',
    viewer: 'excalidraw',
    richView: 'drawing',
    writtenIn: 'json',
    shows: 'picture',
  },
  html: {
    extensions: 'htm html',
    label: 'HTML',
    listedAs: 'HTML document',
    group: 'Developer',
    icon: 'html',
    // Where no tab renders the page, only its source is shown: nothing in it runs.
    viewer: 'code',
    richView: 'page',
    picture: 'page',
    shows: 'page',
    languages: { html: 'htm html' },
  },
  image: {
    extensions: 'apng bmp ico jfif',
    label: 'Image',
    icon: 'image',
    viewer: 'image',
    mimeTypes: { 'image/heic': 'heic', 'image/heif': 'heif', 'image/jpeg': 'jfif' },
    languages: { xml: 'svg' },
    further: [
      { extensions: 'avif', hasPreview: true },
      { extensions: 'gif', listedAs: 'GIF image', hasPreview: true },
      { extensions: 'jpeg jpg', listedAs: 'JPEG image', hasPreview: true },
      { extensions: 'png', listedAs: 'PNG image', hasPreview: true },
      { extensions: 'webp', listedAs: 'WebP image', hasPreview: true },
      {
        extensions: 'svg',
        label: 'SVG image',
        listedAs: 'SVG image',
        icon: 'svg',
        richView: 'image',
        // The systems' own thumbnails crop it.
        picture: 'picture',
        hasPreview: true,
        shows: 'picture',
      },
      { extensions: 'heic heif', listedAs: 'HEIF image', isTried: true },
      { extensions: 'tif tiff', listedAs: 'TIFF image', isTried: true },
      { extensions: 'jxl', isTried: true },
    ],
  },
  iwork: {
    label: 'iWork document',
    viewer: 'iwork',
    mimeTypes: {
      'application/vnd.apple.keynote': 'key',
      'application/vnd.apple.numbers': 'numbers',
      'application/vnd.apple.pages': 'pages',
    },
    further: [
      { extensions: 'key', group: 'Presentations', icon: 'slides', picture: 'system' },
      { extensions: 'numbers', group: 'Spreadsheets', icon: 'table', picture: 'system' },
      { extensions: 'pages', group: 'Documents', icon: 'document', picture: 'system-text' },
    ],
  },
  jsonl: {
    extensions: 'ndjson',
    label: 'JSON data',
    listedAs: 'JSON document',
    icon: 'json',
    viewer: 'jsonl',
    richView: 'table',
    writtenIn: 'json',
    picture: 'code',
    further: [{ extensions: 'jsonl', group: 'Developer' }],
  },
  markdown: {
    extensions: 'md markdown mdown mkd mdx',
    label: 'Markdown',
    listedAs: 'Markdown document',
    group: 'Documents',
    icon: 'markdown',
    viewer: 'markdown',
    richView: 'document',
    picture: 'markdown',
    shows: 'words',
    mimeTypes: { 'text/markdown': 'markdown md mdown mkd' },
    languages: { markdown: 'md', mdx: 'mdx' },
  },
  notebook: {
    extensions: 'ipynb',
    label: 'Jupyter notebook',
    listedAs: 'Jupyter notebook',
    group: 'Developer',
    icon: 'python',
    viewer: 'notebook',
    richView: 'notebook',
    writtenIn: 'json',
  },
  parquet: { extensions: 'parquet', label: 'Parquet data', icon: 'table' },
  pdf: {
    extensions: 'pdf',
    label: 'PDF',
    listedAs: 'PDF document',
    icon: 'pdf',
    viewer: 'pdf',
    picture: 'system',
    hasPreview: true,
    mimeTypes: { 'application/pdf': 'pdf' },
  },
  photoshop: {
    extensions: 'psb',
    label: 'Photoshop document',
    icon: 'image',
    mimeTypes: { 'image/vnd.adobe.photoshop': 'psd' },
    further: [{ extensions: 'psd', picture: 'system' }],
  },
  pptx: {
    extensions: 'pptx',
    label: 'PowerPoint presentation',
    listedAs: 'PowerPoint presentation',
    group: 'Presentations',
    icon: 'slides',
    viewer: 'pptx',
    picture: 'system',
    hasPreview: true,
    mimeTypes: { [`${OFFICE}.presentationml.presentation`]: 'pptx' },
  },
  sqlite: {
    extensions: 'db sqlite sqlite3',
    label: 'Database',
    listedAs: 'Database',
    icon: 'database',
    viewer: 'sqlite',
    mimeTypes: { 'application/vnd.sqlite3': 'sqlite' },
    further: [{ extensions: 'db3', listedAs: undefined }],
  },
  text: {
    extensions: 'asciidoc textile',
    label: 'Text file',
    icon: 'text',
    viewer: 'text',
    mimeTypes: { 'text/plain': 'log' },
    further: [
      { extensions: 'adoc org rst', shows: 'words' },
      { extensions: 'text', listedAs: 'Plain text', shows: 'words' },
      { extensions: 'txt', listedAs: 'Plain text', group: 'Documents', picture: 'text', shows: 'words' },
      { extensions: 'log', listedAs: 'Plain text', picture: 'text' },
      { names: 'authors changelog contributors copying licence license notice readme' },
      { names: 'todo', icon: undefined },
    ],
  },
  video: {
    extensions: 'ogv',
    label: 'Video',
    icon: 'video',
    viewer: 'video',
    mimeTypes: {
      'video/mpeg': 'mpg',
      'video/quicktime': 'mov',
      'video/x-m4v': 'm4v',
      'video/x-matroska': 'mkv',
      'video/x-ms-wmv': 'wmv',
    },
    soundTypes: {
      'audio/3gpp': '3gp',
      'audio/mp4': 'm4v mov mp4',
      'audio/mpeg': 'mpeg mpg',
      'audio/ogg': 'ogv',
      'audio/webm': 'webm',
      'audio/x-matroska': 'mkv',
      'audio/x-ms-wma': 'wmv',
    },
    further: [
      { extensions: 'm4v mp4 webm', picture: 'system' },
      { extensions: 'avi mkv mov', isTried: true, picture: 'system' },
      { extensions: '3gp flv mpeg mpg wmv', isTried: true },
    ],
  },
  xlsx: {
    extensions: 'xlsm',
    label: 'Excel spreadsheet',
    listedAs: 'Excel workbook',
    group: 'Spreadsheets',
    icon: 'table',
    viewer: 'xlsx',
    mimeTypes: { [`${OFFICE}.spreadsheetml.sheet`]: 'xlsx' },
    further: [{ extensions: 'xlsx', picture: 'system', hasPreview: true }],
  },
  /** Files that no window opens, though they may have a label and an icon. */
  unknown: {
    extensions: 'eml msg vcf wasm',
    label: 'File',
    mimeTypes: {
      'application/gzip': 'tgz',
      'application/java-archive': 'jar',
      'application/msword': 'doc',
      'application/vnd.android.package-archive': 'apk',
      'application/vnd.ms-excel': 'xls',
      'application/vnd.ms-outlook': 'msg',
      'application/vnd.ms-powerpoint': 'ppt',
      'application/vnd.rar': 'rar',
      'application/x-7z-compressed': '7z',
      'application/x-apple-diskimage': 'dmg',
      'application/x-bzip2': 'bz2',
      'application/x-subrip': 'srt',
      'application/x-tar': 'tar',
      'application/x-xz': 'xz',
      'font/otf': 'otf',
      'font/ttf': 'ttf',
      'font/woff': 'woff',
      'font/woff2': 'woff2',
      'message/rfc822': 'eml',
      'text/vtt': 'vtt',
      'text/x-vcard': 'vcf',
      [`${OPEN_DOCUMENT}.presentation`]: 'odp',
      [`${OPEN_DOCUMENT}.spreadsheet`]: 'ods',
      [`${OPEN_DOCUMENT}.text`]: 'odt',
    },
    languages: { wasm: 'wasm' },
    further: [
      { extensions: '7z bz2 gz rar tar tgz xz zst', label: 'Compressed archive', listedAs: 'Archive', group: 'Archives', icon: 'zip' },
      { extensions: 'dmg iso', label: 'Disk image', listedAs: 'Disk image', group: 'Archives', icon: 'zip' },
      { extensions: 'deb pkg rpm', label: 'Installer', group: 'Archives', icon: 'zip' },
      { extensions: 'appimage msi', label: 'Installer', icon: 'zip' },
      { extensions: 'apk appx br exe jar lz lz4 lzma msix tbz txz xip', icon: 'zip' },
      {
        extensions: 'doc',
        label: 'Text document',
        listedAs: 'Word document',
        group: 'Documents',
        icon: 'document',
        picture: 'system-text',
      },
      {
        extensions: 'odt',
        label: 'Text document',
        listedAs: 'OpenDocument text',
        group: 'Documents',
        icon: 'document',
        picture: 'system-text',
      },
      {
        extensions: 'rtf',
        label: 'Text document',
        listedAs: 'Rich text document',
        group: 'Documents',
        icon: 'document',
        picture: 'system-text',
      },
      { extensions: 'epub', label: 'E-book', group: 'Documents', icon: 'document', picture: 'system' },
      { extensions: 'mobi', label: 'E-book', icon: 'document' },
      { extensions: 'docm dot dotx', icon: 'document' },
      {
        extensions: 'odp',
        label: 'Presentation',
        listedAs: 'OpenDocument presentation',
        group: 'Presentations',
        icon: 'slides',
        picture: 'system',
      },
      {
        extensions: 'ppt',
        label: 'Presentation',
        listedAs: 'PowerPoint presentation',
        group: 'Presentations',
        icon: 'slides',
        picture: 'system',
      },
      { extensions: 'pps ppsx pptm', icon: 'slides' },
      {
        extensions: 'ods',
        label: 'Spreadsheet',
        listedAs: 'OpenDocument spreadsheet',
        group: 'Spreadsheets',
        icon: 'table',
        picture: 'system',
      },
      { extensions: 'xls', label: 'Spreadsheet', listedAs: 'Excel workbook', group: 'Spreadsheets', icon: 'table', picture: 'system' },
      { extensions: 'arrow avro feather orc xlsb', icon: 'table' },
      { extensions: 'accdb mdb', icon: 'database' },
      { extensions: 'otf ttf woff woff2', label: 'Font', listedAs: 'Font', icon: 'font' },
      { extensions: 'eot ttc', icon: 'font' },
      { extensions: 'srt vtt', label: 'Subtitles', icon: 'text' },
      { extensions: 'ass bib ris ssa strings', icon: 'text' },
      { extensions: 'cfg conf config', isConfiguration: true },
      { extensions: 'plist', isConfiguration: true, icon: 'text' },
      { extensions: 'cmd mk psm1', icon: 'bash' },
      { extensions: 'pyi pyw', icon: 'python' },
      { extensions: 'geojson har json5 topojson webmanifest', icon: 'json' },
      { extensions: 'mkdn', icon: 'markdown' },
      { extensions: 'mht mhtml', icon: 'html' },
      { extensions: 'afdesign ai eps fig sketch svgz', icon: 'svg' },
      { extensions: 'acorn afphoto arw cr2 cr3 dng heics kra nef orf procreate pxd pxm raf raw rw2 xcf', icon: 'image' },
      { extensions: 'drawio mermaid mmd', shows: 'picture' },
    ],
  },
} as const satisfies Readonly<Record<string, KindOfFile>>

/**
 * The names of the rows, not extensions: `ts` and `json` belong to `code`, and `xlsm` to `xlsx`. A
 * new row joins the type by itself. This rests on `as const satisfies` above. If the table were
 * annotated as a `Record<string, KindOfFile>` instead, the keys would widen to `string`, and
 * `ViewerName` would become `never`, since `viewer` is optional in `KindOfFile`. `as const` also
 * keeps the viewers' names as literals, so `ViewerName` has `'code'` for both `code` and `html`,
 * and nothing for rows without a viewer.
 */
export type FileType = keyof typeof KINDS_OF_FILE
/**
 * Widens a row to `KindOfFile`, so that callers can ask for any fact. On `KINDS_OF_FILE[type]`
 * itself, `richView` wouldn't compile, because some rows lack that key. The result is the shared
 * row, not a copy, and nothing from `further` is merged into it: `kindOfFile('xlsx').hasPreview`
 * is `undefined`, although the entry for the extension `xlsx` sets it, and
 * `kindOfFile('image').icon` is `image` even if the file is an `svg`. Ask here only for what holds
 * for the whole kind, such as the viewer, which is `undefined` for `unknown`.
 */
export const kindOfFile = (type: FileType): KindOfFile => KINDS_OF_FILE[type]
/** The viewers that windows must provide. */
export type ViewerName = Extract<(typeof KINDS_OF_FILE)[FileType], { viewer: string }>['viewer']
