export const HEADER_BYTES = 28
const BEGINS_WITH = Buffer.from('SQLite format 3\0')
const WRITE_VERSION_AT = 18
const READ_VERSION_AT = 19
const CHANGES_AT = 24
/** The value of both version bytes in the header of a database with a write-ahead log. */
const WITH_LOG = 2

/** Reads the first bytes of a file. `changes` grows with each write to the database, unless it has a log. */
export const readHeader = (header: Buffer): { isDatabase: boolean; hasLog: boolean; changes: number } => ({
  isDatabase: header.subarray(0, BEGINS_WITH.length).equals(BEGINS_WITH),
  hasLog: header[WRITE_VERSION_AT] === WITH_LOG || header[READ_VERSION_AT] === WITH_LOG,
  changes: header.readUInt32BE(CHANGES_AT),
})
