const HATCHED = /<((?:\w+:)?patternFill) patternType="(?:dark|light|medium|gray0)\w*"\s*(?:\/>|>((?:\s*<[^<>]*\/>)*)\s*<\/\1>)/g
const [WHITE, BLACK] = ['indexed="(?:1|9|65)"|rgb="\\w\\wF{6}"|theme="0"', 'auto="1"|indexed="(?:0|8|64)"|rgb="\\w\\w0{6}"|theme="1"']
const GROUND = new RegExp(`<(?:\\w+:)?bgColor (?!(?:${WHITE})\\s*/)([^<>]*)/>`)
const LINES = new RegExp(`<(?:\\w+:)?fgColor (?!(?:${BLACK})\\s*/)([^<>]*)/>`)

/**
 * Fills hatched cells evenly, with the color between their lines. The viewer's component would take that of the lines, which is mostly black and
 * hides what is in a cell.
 */
export const withoutHatching = (styles: string): string =>
  styles.replaceAll(HATCHED, (_, name: string, colors = '') => {
    const color = GROUND.exec(colors)?.[1] ?? LINES.exec(colors)?.[1] ?? 'rgb="FFD9D9D9"'
    return `<${name} patternType="solid"><${name.replace('patternFill', 'fgColor')} ${color}/></${name}>`
  })
