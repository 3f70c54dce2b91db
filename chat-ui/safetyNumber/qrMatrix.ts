import { encode } from 'uqr'

/** The modules of a QR code, row by row; true is dark. Bytes make one segment, so every reader gets the same text. */
export const qrMatrix = (text: string): boolean[][] =>
  encode([...new TextEncoder().encode(text)], { ecc: 'M', border: 0 }).data
