/** One row that a measurement prints: what was measured, and whether it reached its aim. */
export type Measurement = { what: string; value: string; aim: string; reached: boolean }
