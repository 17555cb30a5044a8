/** The placeholder for words of a chat that were removed. */
export const removedTextPlaceholder = (characters: number): string => `<${characters} chars>`

/**
 * Removes the words of a chat from an error message, so that no log or report contains them. Errors of model requests can repeat what the
 * model was told or said: they quote a value as JSON on one line, or the text around the place where JSON is invalid, and some services
 * return the whole request that they refuse.
 */
export const withoutChatWords = (text: string): string =>
  text
    .replace(/((?:validation failed[^\n]{0,300}?: Value|Invalid response data): )([^\n]+)/g, sizeOfWords)
    .replace(/(JSON parsing failed: Text: )([\s\S]+(?=\nError message: )|[\s\S]+)/g, sizeOfWords)
    .replace(/(Unexpected token [\s\S]{1,8}?, )([\s\S]{1,200}?)(?= is not valid JSON)/g, sizeOfWords)
    .replace(/(\bmessages\\*["']?\s?[:=]\s?)(\[ ?\{[^\n]+)/g, sizeOfWords)

const sizeOfWords = (_: string, label: string, words: string) => label + (SIZED.test(words) ? words : removedTextPlaceholder(words.length))
/** Already replaced by `removedTextPlaceholder`. */
const SIZED = /^<\d+ chars>$/
