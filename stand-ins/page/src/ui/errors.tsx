import CircleAlert from "lucide-react/icons/circle-exclamation-point";
import { Component, type ReactNode, useEffect } from "react";
import { useApp } from "../app/context.ts";
import type { Load } from "../app/hooks.ts";
import { toFailure } from "../clients/failure.ts";
import { Button, Spinner } from "./button.tsx";
import { Empty } from "./layout.tsx";

/** Every error that the page shows goes through here: its sentence, and its reference for support. */
export function ErrorText({ error }: { error: unknown }) {
  const { message, reference } = toFailure(error);
  const { support } = useApp().bridge;
  useEffect(() => {
    if (reference) void support.noteReference(reference);
  }, [support, reference]);
  return (
    <div className="error-text" role="alert">
      <CircleAlert />
      <div>
        {message}
        {reference && <div className="soft small">Reference: {reference}</div>}
      </div>
    </div>
  );
}

type LoadedProps<Value> = { load: Load<Value>; children(value: Value): ReactNode };

/** Shows what `useLoad` loaded, a spinner before, or the failure with "Try again". */
export function Loaded<Value>({ load, children }: LoadedProps<Value>) {
  if ("value" in load) return children(load.value as Value);
  return (
    <Empty>
      {"error" in load ? (
        <>
          <ErrorText error={load.error} />
          <Button onClick={load.reload}>Try again</Button>
        </>
      ) : (
        <Spinner />
      )}
    </Empty>
  );
}

/** Keeps a component that throws from blanking the whole window. */
export class Boundary extends Component<{ children: ReactNode }, { error?: unknown }> {
  override state: { error?: unknown } = {};

  static getDerivedStateFromError = (error: unknown) => ({ error });

  override componentDidCatch(error: Error) {
    console.error(`[brivane] the page failed to draw: ${error.stack}`);
  }

  override render() {
    if (!("error" in this.state)) return this.props.children;
    return (
      <Empty>
        <ErrorText error={this.state.error} />
      </Empty>
    );
  }
}
