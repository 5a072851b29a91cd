import { useEffect, useState } from "preact/hooks";

export interface Loaded<T> {
  /** The latest result. It stays while newer data is loading, and is cleared by a failure. */
  data?: T;
  error?: unknown;
  reload(): void;
}

/** Loads whenever the inputs change. A response for earlier inputs is dropped. */
export function useLoad<T>(load: () => Promise<T>, inputs: unknown[]): Loaded<T> {
  const [result, setResult] = useState<Omit<Loaded<T>, "reload">>({});
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    let current = true;
    load().then(
      (data) => current && setResult({ data }),
      (error) => current && setResult({ error }),
    );
    return () => {
      current = false;
    };
  }, [attempt, ...inputs]);
  return {
    ...result,
    reload() {
      setResult({});
      setAttempt(attempt + 1);
    },
  };
}

/** Runs a button's action, one at a time, and keeps its failure. */
export function useAction<Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) {
  const [state, setState] = useState<{ busy?: boolean; error?: unknown }>({});
  function run(...args: Args): void {
    if (state.busy) return;
    setState({ busy: true });
    action(...args).then(
      () => setState({}),
      (error) => setState({ error }),
    );
  }
  return { ...state, run };
}
