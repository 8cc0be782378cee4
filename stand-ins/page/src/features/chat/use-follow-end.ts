import { useCallback, useLayoutEffect, useRef } from "react";

/** This near to the end, the member counts as reading along. */
const NEAR_END_PX = 48;

/**
 * Returns the props of a scrolling element that keeps its end in view as it grows. Scrolling up
 * stops that, until the member scrolls back or `restartKey` changes.
 */
export function useFollowEnd(restartKey: unknown) {
  const { current: state } = useRef({ isOn: true, top: 0, restartKey, follow() {} });

  useLayoutEffect(() => {
    if (state.restartKey !== restartKey) Object.assign(state, { isOn: true, restartKey });
    state.follow();
  });

  const ref = useCallback(
    (element: HTMLDivElement) => {
      state.follow = () => {
        if (!state.isOn) return;
        element.scrollTop = element.scrollHeight;
        state.top = element.scrollTop;
      };
      const sizes = new ResizeObserver(state.follow);
      sizes.observe(element);
      return () => sizes.disconnect();
    },
    [state],
  );

  function onScroll({ currentTarget }: { currentTarget: HTMLElement }) {
    const { scrollHeight, scrollTop, clientHeight } = currentTarget;
    const isNearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
    // The event of our own scrolling may come after the content has grown again.
    state.isOn = isNearEnd || (state.isOn && scrollTop >= state.top);
    state.top = scrollTop;
  }

  return { ref, onScroll };
}
