/** The model id of replies from earlier versions, which didn't record the model. */
export const UNKNOWN_MODEL_ID = 'unknown'

const WRITTEN: Record<string, string> = {
  chatgpt: 'ChatGPT',
  codellama: 'CodeLLaMa',
  deephermes: 'DeepHermes',
  deepseek: 'DeepSeek',
  glm: 'GLM',
  gpt: 'GPT',
  longcat: 'LongCat',
  minimax: 'MiniMax',
  oss: 'OSS',
  qwq: 'QwQ',
  vl: 'VL',
  xl: 'XL',
}

const isNumber = (piece: string) => /^\d+$/.test(piece)
const capitalised = (piece: string) => piece.charAt(0).toUpperCase() + piece.slice(1).toLowerCase()
const writtenForm = (piece: string) => (Object.hasOwn(WRITTEN, piece.toLowerCase()) ? WRITTEN[piece.toLowerCase()] : undefined)

/** Makes a name for a model whose provider gives none: `claude-3-5-sonnet` becomes "Claude 3.5 Sonnet". */
export function generateModelName(id: string): string {
  const pieces: string[] = []
  for (const piece of id.split(/[-_/:]/).filter(Boolean)) {
    const last = pieces.at(-1)
    if (last !== undefined && isNumber(last) && isNumber(piece)) pieces[pieces.length - 1] = `${last}.${piece}`
    else pieces.push(piece)
  }
  return pieces.map(renderPiece).join(' ')
}

function renderPiece(piece: string): string {
  const written = writtenForm(piece)
  if (written) return written
  const size = /^(\d+)([a-z]+)$/i.exec(piece)
  if (size) return size[1] + (size[2] === 'b' ? 'B' : size[2])
  const line = /^([a-z]+)(\d+)([a-z]*)$/i.exec(piece)
  if (line) return (writtenForm(line[1]) ?? capitalised(line[1])) + line[2] + (writtenForm(line[3]) ?? line[3].toUpperCase())
  return capitalised(piece)
}

/** Writes a version at the end of an id with dots: `claude-opus-4-1` becomes `claude-opus-4.1`. */
export function convertVersionDashes(id: string): string {
  const version = /(^|-)(\d+(?:-\d+)+)$/.exec(id)
  return version ? id.slice(0, version.index) + version[1] + version[2].replaceAll('-', '.') : id
}

/**
 * The one id for all dated builds of an Anthropic model, with dots in its version:
 * `claude-sonnet-4-5-20250929` and `claude-sonnet-4-5` both become `claude-sonnet-4.5`.
 */
export function canonicalizeAnthropicModelId(id: string): string {
  const undated = id.replace(/[-@](?:\d{8}|latest)$/, '')
  // The earliest models have the version before the tier: claude-3-5-sonnet.
  return convertVersionDashes(undated).replace(/^(claude-\d+)-(\d+)(?=-)/, '$1.$2')
}

/**
 * Whether the model that a provider says it served is the one that was requested. Providers may omit or add the maker, write versions
 * differently, and append a date or a serving variant.
 */
export function namesSameModel(asked: string, served: string): boolean {
  const [one, other] = [partsOf(asked), partsOf(served)]
  const agree = (a: string, b: string) => !a || !b || a === b
  return one.name === other.name && agree(one.build, other.build) && agree(one.variant, other.variant)
}

function partsOf(id: string) {
  const [path, variant = ''] = id
    .toLowerCase()
    .replace(/:latest$/, '')
    .split(':')
  const name = path.slice(path.lastIndexOf('/') + 1).replace(/-latest$/, '')
  const dated = /^(.+)[-@](\d{8}|\d{4}-\d{2}-\d{2}|\d{4})$/.exec(name)
  return { name: (dated?.[1] ?? name).replaceAll('.', '-'), build: (dated?.[2] ?? '').replaceAll('-', ''), variant }
}
