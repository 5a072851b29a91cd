// A minimal ONNX writer: float32 graphs of operator set 13, serialized as protocol buffers.

type Field = [number: number, value: number | string | Uint8Array];

function varint(value: number): Uint8Array {
  const bytes: number[] = [];
  let rest = BigInt.asUintN(64, BigInt(value));
  for (; rest > 127n; rest >>= 7n) bytes.push(Number(rest & 127n) | 128);
  return Uint8Array.of(...bytes, Number(rest));
}

/** Numbers are written as varints; text and nested messages as length-delimited fields. */
function message(...fields: Field[]): Uint8Array {
  return Buffer.concat(
    fields.flatMap(([number, value]) => {
      if (typeof value === "number") return [varint(number << 3), varint(value)];
      const bytes = Buffer.from(value);
      return [varint((number << 3) | 2), varint(bytes.length), bytes];
    }),
  );
}

const repeated = (number: number, values: readonly Field[1][]) =>
  values.map((value): Field => [number, value]);

// TensorProto.DataType and AttributeProto.AttributeType
export const FLOAT = 1;
const ATTRIBUTE_INT = 2;
const ATTRIBUTE_INTS = 7;

export interface TensorDeclaration {
  name: string;
  shape: number[];
}

/** ValueInfoProto */
function valueInfo({ name, shape }: TensorDeclaration): Uint8Array {
  const dimensions = shape.map((size) => message([1, size]));
  const tensorType = message([1, FLOAT], [2, message(...repeated(1, dimensions))]);
  return message([1, name], [2, message([1, tensorType])]);
}

/** AttributeProto */
function attribute([name, value]: [string, number | number[]]): Uint8Array {
  return Array.isArray(value)
    ? message([1, name], ...repeated(8, value), [20, ATTRIBUTE_INTS])
    : message([1, name], [3, value], [20, ATTRIBUTE_INT]);
}

/** The name of a tensor in the graph, or a scalar constant. */
export type Operand = string | number;

export class Graph {
  readonly #nodes: Uint8Array[] = [];
  readonly #constants: Uint8Array[] = [];

  /** Adds a constant tensor and returns its name. */
  constant(values: number[], shape: number[]): string {
    const name = `constant${this.#constants.length}`;
    const data = new Uint8Array(Float32Array.from(values).buffer);
    this.#constants.push(message(...repeated(1, shape), [2, FLOAT], [8, name], [9, data]));
    return name;
  }

  /** Adds a node and returns the name of its output. */
  node(
    operator: string,
    operands: Operand[],
    attributes: Record<string, number | number[]> = {},
    output = `${operator}${this.#nodes.length}`,
  ): string {
    const inputs = operands.map((value) => (typeof value === "number" ? this.constant([value], []) : value));
    const attributeFields = repeated(5, Object.entries(attributes).map(attribute));
    this.#nodes.push(message(...repeated(1, inputs), [2, output], [4, operator], ...attributeFields));
    return output;
  }

  /** The bytes of the model file (ModelProto). */
  serialize(model: { producer: string; name: string; input: TensorDeclaration; output: TensorDeclaration }) {
    const graph = message(
      ...repeated(1, this.#nodes),
      [2, model.name],
      ...repeated(5, this.#constants),
      [11, valueInfo(model.input)],
      [12, valueInfo(model.output)],
    );
    const [irVersion, operatorSet] = [8, 13];
    return message([1, irVersion], [2, model.producer], [7, graph], [8, message([2, operatorSet])]);
  }
}
