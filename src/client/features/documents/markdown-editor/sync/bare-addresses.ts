import { LINK_ENDS } from '@tesselwick/shared/markdown/link-ends.ts'

const SITE = String.raw`(?:https?:\/\/|www\.)[\p{L}\p{N}.-]*[\p{L}\p{N}](?::\d+)?`
const LETTER = String.raw`[^\s()<>[\]\\|\x60${LINK_ENDS}]`
/** Brackets are part of an address in pairs, and punctuation at its end belongs to the sentence. */
const PATH = String.raw`(?:[/?#](?:${LETTER}|\(${LETTER}*\))*(?<![?!.,:;'"*_~&\p{Pi}\p{Pf}]))?`
const MAILBOX = String.raw`[\w+.-]+@[\w-]+(?:\.[\w-]+)*\.[\w-]*[a-z]`

/**
 * An address that is a link without any syntax, as the source of a pattern with the flags "iu". Chinese and Japanese have no blank before it.
 */
export const ADDRESS = String.raw`(?<=^|[\s\p{Ps}\p{Pi}"'${LINK_ENDS}]|[^\0-\x7f](?=http))(?:${SITE}${PATH}|${MAILBOX})`

/** Only these signs may follow it. Others, and backslashes, would be read as a part of the address. */
const BARE = new RegExp(String.raw`(${ADDRESS})[?!.,:;'"*_~)]*(?=[\s${LINK_ENDS}]|$)`, 'giu')

/**
 * The addresses in a text that are read as exactly these links if they are written as they are, up to `end`. What is between `to` and `end` is
 * punctuation.
 */
export const bareAddresses = (text: string): { from: number; to: number; end: number }[] =>
  Array.from(text.matchAll(BARE), ({ 0: whole, 1: address, index }) => ({
    from: index,
    to: index + address.length,
    end: index + whole.length,
  }))
